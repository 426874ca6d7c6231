// The layout of packed symmetric matrices with omitted elements.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "numeric/linear/sums.h"

namespace zolt {

// Adjacent columns of a design matrix, such as those of the levels of a class variable.
struct ColumnRange {
  std::int32_t first = 0;
  std::int32_t count = 0;

  std::int32_t End() const { return first + count; }
  bool Has(std::int64_t column) const { return column >= first && column < End(); }
};

// The layout of a packed symmetric matrix of cross-products without those of levels that are apart: two
// levels of a class never occur in the same row of a table, so the cross-product of their columns is 0. No
// elements are stored for pairs of the levels in `apart`, so a class with thousands of levels needs little
// memory.
struct PackedShape {
  static constexpr std::size_t kMostSlopes = 3;

  ColumnRange apart{};
  // First columns of later effects that consist of a slope for each of these levels, in ascending order,
  // followed by zeros. They overlap only with their own level and its other slopes.
  std::array<std::int32_t, kMostSlopes> slopes{};

  // The level of a column, or -1.
  std::int64_t LevelOf(std::int64_t column) const {
    if (apart.Has(column)) return column - apart.first;
    for (const std::int32_t first : slopes) {
      if (first == 0) break;
      if (column >= first && column < first + apart.count) return column - first;
    }
    return -1;
  }
  // Whether two columns belong to different levels, so that the matrix has no element for them.
  bool AreApart(std::int64_t i, std::int64_t j) const {
    if (slopes[0] == 0) return i != j && apart.Has(i) && apart.Has(j);
    const std::int64_t level = LevelOf(i), other = LevelOf(j);
    return level >= 0 && other >= 0 && level != other;
  }
  // The position of the first element of a row.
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
  // The position of an element. The columns must not be apart.
  std::size_t Place(std::int64_t i, std::int64_t j) const {
    const std::int64_t row = std::max(i, j), column = std::min(i, j);
    return static_cast<std::size_t>(Row(row) + (LevelOf(row) < 0 ? column : PlaceInLevel(column)));
  }
  double Get(std::span<const double> matrix, std::int64_t i, std::int64_t j) const {
    return AreApart(i, j) ? 0 : matrix[Place(i, j)];
  }

  // Calls visit(j) for the columns before `end` that aren't apart from `column`, in ascending order.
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
  // Index of a column within the row of a column of the same level.
  std::int64_t PlaceInLevel(std::int64_t column) const {
    std::int64_t place = column - std::clamp<std::int64_t>(column - apart.first, 0, apart.count - 1);
    for (const std::int32_t first : slopes) {
      if (first > 0) place -= std::clamp<std::int64_t>(column - first, 0, apart.count - 1);
    }
    return place;
  }
};

}  // namespace zolt
