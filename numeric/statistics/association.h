// How strongly the rows and the columns of a table of counts go together.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

struct CountTable {
  std::size_t rows;
  std::size_t columns;
  std::vector<double> counts;  // row by row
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
