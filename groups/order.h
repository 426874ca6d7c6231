// Sorting of groups.
#pragma once

#include <span>
#include <vector>

#include "groups/grouped_states.h"
#include "host/api/language.h"

namespace zolt {

class ThreadPool;

// Sorts groups by their first key, then by the second, and so on. Many groups are sorted in parallel if
// `pool` isn't null.
std::vector<GroupPlace> OrderGroups(std::span<const GroupKeys* const> partitions,
                                    std::span<const LevelOrder> columns, ThreadPool* pool = nullptr);

template <typename States>
std::vector<GroupPlace> OrderGroups(const Groups<States>& groups, std::span<const LevelOrder> columns) {
  return OrderGroups(groups.AllKeys(), columns);
}

// The ranks of the groups' levels in a column; equal levels have the same rank.
std::vector<double> RankGroups(std::span<const GroupKeys* const> partitions,
                               std::span<const GroupPlace> groups, std::size_t column,
                               const LevelOrder& order);

// Another sort criterion: a number for each group.
struct GroupRanking {
  std::vector<double> values;
  bool isDescending = false;
};

// Sorts groups by the first ranking, then by the second, and so on; a stable sort. Returns only the first
// `most` groups.
void SortGroups(std::vector<GroupPlace>& groups, std::span<const GroupRanking> rankings, std::size_t most);

}  // namespace zolt
