// How strongly the rows and the columns of a table of counts go together.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

// Stores the cells that aren't empty: two columns with thousands of values each have few of them.
struct CountTable {
  struct Cell {
    std::size_t row, column;
    double count;
  };

  // `counts` has all cells, row by row. Without it the caller adds those that aren't empty, in the same
  // order.
  CountTable(std::size_t rowCount, std::size_t columnCount, const std::vector<double>& counts = {});
  void Add(std::size_t row, std::size_t column, double count) {
    if (count > 0) cells.push_back({row, column, count});
  }

  std::size_t rows, columns;
  std::vector<Cell> cells;
};

struct AssociationMeasure {
  std::string_view name;
  double value = kMissing;
  double error = kMissing;  // the asymptotic standard error of a measure
  double lower = kMissing;  // its 95 % confidence limits
  double upper = kMissing;
  double freedom = kMissing;  // of a test
  double probability = kMissing;
};

// Eleven measures for ordered and for plain categories, C|R being the column given the row. What a table
// doesn't determine stays missing. Nothing for a table without counts, or with less than two rows or columns.
std::vector<AssociationMeasure> MeasureAssociation(const CountTable& table);

// Pearson's test of independence and the likelihood ratio. Nothing for the same tables.
std::vector<AssociationMeasure> TestIndependence(const CountTable& table);

}  // namespace zolt
