// Numbers without a format are in one group when they have the same text. As texts are dear to make, groups
// are first found by value; then each of them gets its texts, and those that share them become one.
#pragma once

#include <atomic>
#include <numeric>
#include <span>
#include <vector>

#include "groups/by_group.h"
#include "groups/group_by.h"
#include "workers/pool.h"

namespace zolt {

// The keys of groups by value. None where texts are as good.
std::vector<KeyColumn> KeysByValue(const GroupBy& groupBy);

// Whether the keys of such groups, found for parts that take any order, know the smallest value of each text:
// every value of a row that belongs to a group has come to them.
bool KnowAllValues(const GroupBy& groupBy);

// Groups by the partitions to which they go.
struct PartitionLists {
  std::vector<std::uint32_t> groups;  // those of one partition after the other
  std::vector<std::uint32_t> ends;    // of the partitions

  PartitionLists() = default;
  PartitionLists(std::span<const std::uint16_t> ofGroups, std::size_t partitions);

  std::span<const std::uint32_t> Of(std::size_t partition) const {
    const std::uint32_t begin = partition == 0 ? 0 : ends[partition - 1];
    return std::span(groups).subspan(begin, ends[partition] - begin);
  }
};

// The levels that all partitions share, with their texts. Null where they share none, or some may have the
// same text.
GroupKeys::SharedLevels SharedTexts(WorkerPool& pool, const GroupKeys& values, const GroupKeys& texts);

// `found` has keys that are texts, and no groups yet. Those by value are gone then.
template <typename Parts>
Status GroupByTexts(WorkerPool& pool, Groups<Parts>& byValue, Groups<Parts>& found) {
  constexpr std::size_t kWorthAWorker = 4096;  // groups
  constexpr std::size_t kEffort = 50;          // for one
  constexpr std::size_t kAhead = 8;
  const std::size_t count = byValue.partitions.size(), workers = byValue.Size() / kWorthAWorker;

  while (found.partitions.size() < count) found.partitions.push_back(found.partitions.front().Fresh());

  // Most numbers are just what their texts say: then each has a text of its own.
  if (const auto shared = SharedTexts(pool, byValue.partitions[0].keys, found.partitions[0].keys)) {
    for (std::size_t i = 0; i < count; ++i) {
      found.partitions[i].keys.TakeShared(shared, byValue.partitions[i].keys);
      found.partitions[i].parts = std::move(byValue.partitions[i].parts);
    }
    return {};
  }
  std::atomic<bool> areExact = true;
  RETURN_IF_FAILED(RunJobs(pool, count, workers, [&](std::size_t i) {
    if (areExact && !found.partitions[i].keys.TakeExact(byValue.partitions[i].keys)) areExact = false;
    return Status();
  }));
  for (std::size_t i = 0; i < count; ++i) {
    auto& [keys, parts] = found.partitions[i];
    areExact ? void(parts = std::move(byValue.partitions[i].parts)) : void(keys = keys.Fresh());
  }
  if (areExact) return {};

  std::vector<PartitionLists> lists(count);
  RETURN_IF_FAILED(RunJobs(pool, count, workers, [&](std::size_t i) {
    const GroupKeys& values = byValue.partitions[i].keys;
    GroupKeys texts = found.partitions[i].keys.Fresh();
    std::vector<std::uint16_t> partitions(values.Size());
    Effort effort;
    for (std::uint32_t group = 0; group < values.Size(); ++group) {
      effort.Spend(kEffort);
      partitions[group] = static_cast<std::uint16_t>(texts.PartitionOf(values, group, count));
    }
    if constexpr (requires(Parts parts) { parts.FindRows(1u); }) {
      byValue.partitions[i].parts.FindRows(values.Size());
    }
    lists[i] = PartitionLists(partitions, count);
    return Status();
  }));
  return RunJobs(pool, count, workers, [&](std::size_t partition) {
    GroupKeys& keys = found.partitions[partition].keys;
    auto& parts = found.partitions[partition].parts;
    std::size_t most = 0;  // groups: hardly any share their texts
    for (const PartitionLists& list : lists) most += list.Of(partition).size();
    if constexpr (requires { parts.Reserve(most); }) parts.Reserve(most);
    Effort effort;
    for (std::size_t i = 0; i < count; ++i) {
      const auto& values = byValue.partitions[i].keys;
      const auto& theirs = byValue.partitions[i].parts;
      const std::span<const std::uint32_t> groups = lists[i].Of(partition);
      for (std::size_t k = 0; k < groups.size(); ++k) {
        effort.Spend(kEffort);
        if (k + kAhead < groups.size()) {  // they lie anywhere in memory
          values.Fetch(groups[k + kAhead]);
          if constexpr (requires { theirs[0u].data(); })
            __builtin_prefetch(theirs[groups[k + kAhead]].data());
        }
        const std::uint32_t mine = keys.Take(values, groups[k]);
        parts.Grow(keys.Size());
        parts.Merge(mine, theirs, groups[k]);
      }
    }
    return Status();
  });
}

}  // namespace zolt
