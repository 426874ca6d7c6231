// The least-squares fit of a linear model, from the cross-products of its columns.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "numeric/linear/packed_shape.h"

namespace zolt {

// An element of a packed symmetric matrix.
inline double& ElementOf(std::vector<double>& matrix, std::int64_t row, std::int64_t column) {
  return matrix[static_cast<std::size_t>(PackedRow(std::max(row, column)) + std::min(row, column))];
}

// A column that others explain, and the share that each of the first ones has in it.
struct ExplainedColumn {
  std::int32_t column;
  std::vector<double> shares;
};

// What was taken off a column, or off the response behind them, before it was multiplied: so many times
// another column. That is the intercept, or a level of one class, which has lost nothing. Keeps digits where
// values vary little around a large one.
struct ColumnShift {
  std::int32_t column;
  std::int32_t base;
  double size;
};

struct LeastSquaresProblem {
  std::int32_t columns = 0;      // without the response
  std::vector<double> products;  // packed, with the response as the last row
  bool hasIntercept = false;     // in column 0
  std::vector<ColumnShift> shifts{};
  double responseShift = 0;  // only beside an intercept
  int threads = 1;
  PackedShape shape{};
};

struct ShiftedFit;

struct LinearFit {
  std::int32_t columns = 0;
  // Of the columns that have an estimate the inverse of their cross-products, of the others 0. Estimates are
  // the last row, which ends with the error sum of squares.
  std::vector<double> matrix;
  PackedShape shape{};      // of this, which doesn't tell what it has for columns that are apart
  std::string isEstimated;  // '1' or '0' for each column
  std::vector<ExplainedColumn> explained;
  std::vector<double> variation;  // sums of squares of the columns, about their means beside an intercept
  std::int32_t rank = 0;
  double totalSS = 0;
  double errorSS = 0;
  // The smallest part that all others leave of the squares of an estimated column or of the response, as
  // these were multiplied. So many more digits are lost.
  double leastLeft = 1;
  std::shared_ptr<const ShiftedFit> shifted;  // for tests, where columns were shifted along levels

  std::span<const double> Estimates() const {
    return std::span(matrix).subspan(shape.Place(columns, 0), static_cast<std::size_t>(columns));
  }
  double Element(std::int64_t i, std::int64_t j) const { return shape.Get(matrix, i, j); }
  double& Element(std::int64_t i, std::int64_t j) { return matrix[shape.Place(i, j)]; }
  // To be multiplied with that of the errors.
  double Variance(std::int32_t column) const { return Element(column, column); }
};

// Of several columns that explain each other the first ones get estimates. `wanted` tells which ranges take
// part at all; without it all columns do.
LinearFit FitLeastSquares(LeastSquaresProblem problem, std::span<const ColumnRange> wanted);
LinearFit FitLeastSquares(LeastSquaresProblem problem);

}  // namespace zolt
