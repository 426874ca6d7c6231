// A pass that does the same with each of several numeric columns.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "runtime/process/agree.h"
#include "scan/row_reader.h"

namespace zolt {

// A statistic adds a span of doubles, missing values among them, and merges with others of its kind.
template <typename Statistic>
struct ColumnWise {
  std::span<const ValuePlace> columns;  // the caller's
  std::vector<Statistic> results;       // a fresh one for each column, at first

  void Add(const SelectedRows& rows) {
    double room[SelectedRows::kMost];
    for (std::size_t i = 0; i < columns.size(); ++i) {
      results[i].Add(rows.Numbers(columns[i], room));
    }
  }
  void Merge(const ColumnWise& other) {
    for (std::size_t i = 0; i < columns.size(); ++i) results[i].Merge(other.results[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(results)); }
};

}  // namespace zolt
