// Least-squares fit of a linear model from the cross-products of its columns.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "numeric/linear/packed_shape.h"

namespace zolt {

// A column that depends linearly on others, with the coefficient of each of the preceding columns.
struct DependentColumn {
  std::int32_t column;
  std::vector<double> coefficients;
};

// A multiple of another column that was subtracted from a column, or from the response, before multiplying
// them. The base is the intercept or a level of a class, which isn't shifted itself. Preserves precision if
// values vary little around a large mean.
struct ColumnShift {
  std::int32_t column;
  std::int32_t base;
  double size;
};

// The cross-products of the columns of a linear model and its response.
struct LeastSquaresProblem {
  std::int32_t columns = 0;      // without the response
  std::vector<double> products;  // packed, with the response as the last row
  bool hasIntercept = false;     // in column 0
  std::vector<ColumnShift> shifts{};
  double responseShift = 0;  // only with an intercept
  int threads = 1;
  PackedShape shape{};
};

struct ShiftedFit;

// A fitted linear model.
struct LinearFit {
  std::int32_t columns = 0;
  // The inverse of the cross-products for columns with an estimate, 0 for other columns. The last row
  // contains the estimates and the error sum of squares.
  std::vector<double> matrix;
  PackedShape shape{};      // of `matrix`; elements of columns that are apart aren't stored
  std::string isEstimated;  // '1' or '0' for each column
  std::vector<DependentColumn> dependentColumns;
  // Sums of squares of the columns, about their means if there is an intercept.
  std::vector<double> variation;
  std::int32_t rank = 0;
  double totalSS = 0;
  double errorSS = 0;
  // The smallest fraction of the sum of squares of an estimated column, or of the response, that the other
  // columns don't explain. It measures the loss of precision.
  double leastLeft = 1;
  std::shared_ptr<const ShiftedFit> shifted;  // null if no columns were shifted

  std::span<const double> Estimates() const {
    return std::span(matrix).subspan(shape.Place(columns, 0), static_cast<std::size_t>(columns));
  }
  double Element(std::int64_t i, std::int64_t j) const { return shape.Get(matrix, i, j); }
  double& Element(std::int64_t i, std::int64_t j) { return matrix[shape.Place(i, j)]; }
  // To be multiplied by the error variance.
  double Variance(std::int32_t column) const { return Element(column, column); }
};

// Of linearly dependent columns the first ones get estimates. `wanted` selects the ranges of columns that
// take part; the default is all columns.
LinearFit FitLeastSquares(LeastSquaresProblem problem, std::span<const ColumnRange> wanted);
LinearFit FitLeastSquares(LeastSquaresProblem problem);

}  // namespace zolt
