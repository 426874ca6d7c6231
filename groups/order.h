// The order of groups, made once when all are known.
#pragma once

#include <span>
#include <vector>

#include "groups/by_group.h"
#include "host/api/language.h"

namespace zolt {

class WorkerPool;

// By their first key, groups with the same one by the second, and so on. Many are worth a pool's while;
// without one this thread does it alone.
std::vector<GroupPlace> OrderGroups(std::span<const GroupKeys* const> partitions,
                                    std::span<const LevelOrder> columns, WorkerPool* pool = nullptr);

template <typename Parts>
std::vector<GroupPlace> OrderGroups(const Groups<Parts>& groups, std::span<const LevelOrder> columns) {
  return OrderGroups(groups.AllKeys(), columns);
}

// The places that the levels of some groups have in the order of their column; the same for the same level.
std::vector<double> RankGroups(std::span<const GroupKeys* const> partitions,
                               std::span<const GroupPlace> groups, std::size_t column,
                               const LevelOrder& order);

// By what else clients may want to see groups ordered: a number for each of them.
struct GroupRanking {
  std::vector<double> values;
  bool isDescending = false;
};

// Puts groups into the order of the first ranking, then of the second, and so on. Those that are the same in
// all keep theirs. Only the first `most` stay.
void SortGroups(std::vector<GroupPlace>& groups, std::span<const GroupRanking> rankings, std::size_t most);

}  // namespace zolt
