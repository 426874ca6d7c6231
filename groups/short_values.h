// Counts the different values of several columns in one pass over the rows, where they take a few bytes each.
//
// Each worker deals the values of its rows to lists, by their hashes. Then a set for each list tells them
// apart: all workers fill sets, which are so small that they stay in near caches.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <span>
#include <vector>

#include "groups/keys.h"
#include "host/api/grid.h"
#include "host/api/missing.h"
#include "workers/pool.h"

namespace zolt {

struct ValueCounts {
  double distinct = 0;
  double missing = 0;

  void Add(double value) { missing += IsMissing(value); }
  void Add(std::span<const double> values) {
    missing += static_cast<double>(std::ranges::count_if(values, IsMissing));
  }
  void Merge(const ValueCounts& other) {
    distinct += other.distinct;
    missing += other.missing;
  }
};

// How many words have room for a value, as rows keep it, and for the number of its group.
std::size_t WordsOfValue(const KeyColumn& column, bool isGrouped);
inline constexpr std::size_t kMostWords = 2;  // of short values

struct ShortValues {
  const GroupKeys& groups;             // the same in all processes; rows of others don't count
  std::span<const KeyColumn> columns;  // by value; those that take as many words stand side by side
  std::size_t mostWaiting = std::size_t{256} << 20;  // bytes, about
  // Sees the different values when they are numbers of all rows together: each once, in one of the processes,
  // some at a time. Workers don't wait for each other to call it.
  std::function<void(Worker&, std::span<const double>)> see{};
};
GroupKeys OneGroup();  // of all rows together
// Fills in the counts of all columns for the first group, then for the next one, and so on. Collective.
Status CountShortValues(Communicator& grid, WorkerPool& pool, const RowSource& rows,
                        const ShortValues& wanted, std::span<ValueCounts> counts);

}  // namespace zolt
