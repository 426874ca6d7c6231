// Computes one statistic for each of several numeric columns in a single pass.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "runtime/process/agree.h"
#include "scan/row_reader.h"

namespace zolt {

// `Statistic` adds a span of doubles, which may contain missing values, and merges with other objects of its
// type.
template <typename Statistic>
struct ColumnWise {
  std::span<const ValueLocation> columns;  // owned by the caller
  std::vector<Statistic> results;          // one for each column, initially empty

  void Add(const SelectedRows& rows) {
    double buffer[SelectedRows::kMost];
    for (std::size_t i = 0; i < columns.size(); ++i) {
      results[i].Add(rows.Numbers(columns[i], buffer));
    }
  }
  void Merge(const ColumnWise& other) {
    for (std::size_t i = 0; i < columns.size(); ++i) results[i].Merge(other.results[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(results)); }
};

}  // namespace zolt
