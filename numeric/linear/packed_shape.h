// Where a packed symmetric matrix has its elements, row by row.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "numeric/linear/sums.h"

namespace zolt {

// Columns of a design that belong together, such as those of the levels of a variable.
struct ColumnRange {
  std::int32_t first = 0;
  std::int32_t count = 0;

  std::int32_t End() const { return first + count; }
  bool Has(std::int64_t column) const { return column >= first && column < End(); }
};

// Two levels of a class never meet in a row of a table, so that the product of their columns is 0. Those that
// are `apart` have no element for it: a class of thousands takes little room then.
struct PackedShape {
  ColumnRange apart{};

  bool AreApart(std::int64_t i, std::int64_t j) const { return i != j && apart.Has(i) && apart.Has(j); }
  std::int64_t Row(std::int64_t i) const {
    const std::int64_t first = apart.first, end = apart.End();
    if (i <= first) return PackedRow(i);
    const std::int64_t levels = PackedRow(first) + (std::min(i, end) - first) * (first + 1);
    return i <= end ? levels : levels + PackedRow(i) - PackedRow(end);
  }
  // Of two columns that aren't apart.
  std::size_t Place(std::int64_t i, std::int64_t j) const {
    const std::int64_t row = std::max(i, j), column = std::min(i, j);
    return static_cast<std::size_t>(Row(row) +
                                    (apart.Has(row) ? std::min<std::int64_t>(column, apart.first) : column));
  }
  double Get(std::span<const double> matrix, std::int64_t i, std::int64_t j) const {
    return AreApart(i, j) ? 0 : matrix[Place(i, j)];
  }
};

}  // namespace zolt
