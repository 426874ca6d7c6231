// Measures of association between the rows and columns of a contingency table.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

// A contingency table. Stores only nonempty cells, since a table with thousands of rows and columns has few
// of them.
struct CountTable {
  struct Cell {
    std::size_t row, column;
    double count;
  };

  // `counts` contains all cells, row by row. Without it the caller adds the nonempty ones in the same order.
  CountTable(std::size_t rowCount, std::size_t columnCount, const std::vector<double>& counts = {});
  void Add(std::size_t row, std::size_t column, double count) {
    if (count > 0) cells.push_back({row, column, count});
  }

  std::size_t rows, columns;
  std::vector<Cell> cells;
};

// A measure of association, or a test of independence.
struct AssociationMeasure {
  std::string_view name;
  double value = kMissing;
  double error = kMissing;  // asymptotic standard error of a measure
  double lower = kMissing;  // 95 % confidence limits
  double upper = kMissing;
  double df = kMissing;  // degrees of freedom of a test
  double probability = kMissing;
};

// Eleven measures for ordered and unordered categories; C|R means the column given the row. Undefined
// measures are missing. Returns nothing for a table without counts, or with fewer than two rows or columns.
std::vector<AssociationMeasure> MeasureAssociation(const CountTable& table);

// Pearson's test of independence and the likelihood ratio test. Returns nothing for the same tables.
std::vector<AssociationMeasure> TestIndependence(const CountTable& table);

}  // namespace zolt
