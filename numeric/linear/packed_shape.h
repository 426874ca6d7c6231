// Where a packed symmetric matrix has its elements, row by row.
#pragma once

#include <algorithm>
#include <array>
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
  static constexpr std::size_t kMostSlopes = 3;

  ColumnRange apart{};
  // First columns of effects behind it that have a slope for each of these levels, ascending; then zeros.
  // They meet the level and the other slopes of their own level only.
  std::array<std::int32_t, kMostSlopes> slopes{};

  // Of a column that has one; else -1.
  std::int64_t LevelOf(std::int64_t column) const {
    if (apart.Has(column)) return column - apart.first;
    for (const std::int32_t first : slopes) {
      if (first == 0) break;
      if (column >= first && column < first + apart.count) return column - first;
    }
    return -1;
  }
  bool AreApart(std::int64_t i, std::int64_t j) const {
    if (slopes[0] == 0) return i != j && apart.Has(i) && apart.Has(j);
    const std::int64_t level = LevelOf(i), other = LevelOf(j);
    return level >= 0 && other >= 0 && level != other;
  }
  std::int64_t Row(std::int64_t i) const {
    std::int64_t row = 0, begin = 0, leftOut = 0;
    const auto addUpTo = [&](std::int64_t end) {
      end = std::min(end, i);
      if (begin < end) row += PackedRow(end) - PackedRow(begin), begin = end;
    };
    const auto addLevels = [&](std::int64_t first) {
      addUpTo(first);
      const std::int64_t end = std::min(first + apart.count, i);
      if (begin < end) row += (end - begin) * (first - leftOut + 1), begin = end;
      leftOut += apart.count - 1;
    };
    addLevels(apart.first);
    for (const std::int32_t first : slopes) {
      if (first == 0) break;
      addLevels(first);
    }
    addUpTo(i);
    return row;
  }
  // Of two columns that aren't apart.
  std::size_t Place(std::int64_t i, std::int64_t j) const {
    const std::int64_t row = std::max(i, j), column = std::min(i, j);
    return static_cast<std::size_t>(Row(row) + (LevelOf(row) < 0 ? column : PlaceInLevel(column)));
  }
  double Get(std::span<const double> matrix, std::int64_t i, std::int64_t j) const {
    return AreApart(i, j) ? 0 : matrix[Place(i, j)];
  }

  // Calls visit(j) for the columns before `end` that aren't apart from a column, in their order.
  template <typename Visit>
  void ForPartners(std::int64_t column, std::int64_t end, Visit visit) const {
    const std::int64_t level = LevelOf(column);
    std::int64_t next = 0;
    const auto visitUpTo = [&](std::int64_t last) {
      for (last = std::min(last, end); next < last; ++next) visit(next);
    };
    const auto visitLevel = [&](std::int64_t first) {
      visitUpTo(first);
      if (first + level < end) visit(first + level);
      next = std::max(next, first + apart.count);
    };
    if (level >= 0) {
      visitLevel(apart.first);
      for (const std::int32_t first : slopes) {
        if (first > 0) visitLevel(first);
      }
    }
    visitUpTo(end);
  }

 private:
  // Of a column in the row of one that has the same level, if any.
  std::int64_t PlaceInLevel(std::int64_t column) const {
    std::int64_t place = column - std::clamp<std::int64_t>(column - apart.first, 0, apart.count - 1);
    for (const std::int32_t first : slopes) {
      if (first > 0) place -= std::clamp<std::int64_t>(column - first, 0, apart.count - 1);
    }
    return place;
  }
};

}  // namespace zolt
