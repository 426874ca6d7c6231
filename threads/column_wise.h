// A pass that does the same with each of several numeric columns.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "threads/row_reader.h"

namespace zolt {

// A statistic adds a span of doubles, missing values among them, and merges with others of its kind.
template <typename Statistic>
struct ColumnWise {
  ColumnWise(std::vector<WhereColumn> itsColumns, std::vector<Statistic> begins)
      : columns(std::move(itsColumns)), results(std::move(begins)) {}
  explicit ColumnWise(std::vector<WhereColumn> itsColumns)
      : ColumnWise(itsColumns, std::vector<Statistic>(itsColumns.size())) {}

  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    for (std::size_t i = 0; i < columns.size(); ++i) {
      rows.Gather(columns[i], values);
      results[i].Add({values, rows.Size()});
    }
  }
  void Merge(const ColumnWise& other) {
    for (std::size_t i = 0; i < columns.size(); ++i) results[i].Merge(other.results[i]);
  }

  std::vector<WhereColumn> columns;
  std::vector<Statistic> results;
};

}  // namespace zolt
