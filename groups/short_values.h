// Counts the distinct values of several columns with short values in a single scan.
//
// Radix partitioning: each thread distributes the values of its rows over lists by their hashes. Then the
// values of each list are added to a hash set that fits the L2 cache; different threads process different
// sets.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <span>
#include <vector>

#include "groups/keys.h"
#include "host/api/grid.h"
#include "host/api/missing.h"
#include "threads/pool.h"

namespace zolt {

// Numbers of distinct and of missing values.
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

// Number of 64-bit words for a value in its stored form and the number of its group.
std::size_t WordsOfValue(const KeyColumn& column, bool isGrouped);
inline constexpr std::size_t kMostWords = 2;  // per value

// What to count: the values of these columns in each group.
struct ShortValues {
  const GroupKeys& groups;  // identical in all processes; rows of other groups are ignored
  // distinguished by value; columns with equal numbers of words must be adjacent
  std::span<const KeyColumn> columns;
  std::size_t mostWaiting = std::size_t{256} << 20;  // approximate memory limit in bytes
  // Called with the distinct values if they are numbers and all rows form one group: each value once, in one
  // of the processes, in batches. Several threads may call it at once.
  std::function<void(PoolThread&, std::span<const double>)> onDistinctValues{};
};
GroupKeys OneGroup();  // contains all rows
// Sets the counts of all columns for the first group, then for the second, and so on. Collective.
Status CountShortValues(Communicator& grid, ThreadPool& pool, const RowSource& rows,
                        const ShortValues& wanted, std::span<ValueCounts> counts);

}  // namespace zolt
