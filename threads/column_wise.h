// A pass that does the same with each of several numeric columns.
#pragma once

#include <cstddef>
#include <span>
#include <utility>
#include <vector>

#include "threads/row_reader.h"

namespace zolt {

// A statistic adds a span of doubles, missing values among them, and merges with others of its kind. The list
// of columns belongs to the caller.
template <typename Statistic>
struct ColumnWise {
  explicit ColumnWise(std::span<const WhereColumn> places) : columns(places), results(places.size()) {}
  ColumnWise(std::span<const WhereColumn> places, std::vector<Statistic> fresh)
      : columns(places), results(std::move(fresh)) {}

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

  std::span<const WhereColumn> columns;
  std::vector<Statistic> results;
};

}  // namespace zolt
