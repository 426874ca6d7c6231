// Unformatted numbers belong to the same group if they have the same text. Since formatting is slow, rows are
// first grouped by value; then the keys are formatted once per group, and groups with equal texts are merged.
#pragma once

#include <atomic>
#include <numeric>
#include <span>
#include <vector>

#include "groups/group_by.h"
#include "groups/grouped_states.h"
#include "threads/pool.h"

namespace zolt {

// The keys for grouping by value; empty if grouping by texts is as fast.
std::vector<KeyColumn> KeysByValue(const GroupBy& groupBy);

// Whether the keys of such groups know the smallest value of each text even if the aggregate states allow any
// row order: true if every value of the group's rows reaches the keys.
bool KnowAllValues(const GroupBy& groupBy);

// Group numbers sorted by destination partition (counting sort).
struct PartitionLists {
  std::vector<std::uint32_t> groups;  // sorted by partition
  std::vector<std::uint32_t> ends;    // end of each partition's groups

  PartitionLists() = default;
  PartitionLists(std::span<const std::uint16_t> ofGroups, std::size_t partitions);

  std::span<const std::uint32_t> Of(std::size_t partition) const {
    const std::uint32_t begin = partition == 0 ? 0 : ends[partition - 1];
    return std::span(groups).subspan(begin, ends[partition] - begin);
  }
};

// The levels shared by all partitions, with their texts. Null if there are no shared levels or some may have
// the same text.
GroupKeys::SharedLevels SharedTexts(ThreadPool& pool, const GroupKeys& values, const GroupKeys& texts);

// Converts groups by value to groups by text and destroys the former. `found` has the text keys and must have
// no groups.
template <typename States>
Status GroupByTexts(ThreadPool& pool, Groups<States>& byValue, Groups<States>& found) {
  constexpr std::size_t kMinPerThread = 4096;  // groups per thread
  constexpr std::size_t kEffort = 50;          // effort per group
  constexpr std::size_t kAhead = 8;
  const std::size_t count = byValue.partitions.size(), threads = byValue.Size() / kMinPerThread;

  while (found.partitions.size() < count) found.partitions.push_back(found.partitions.front().Fresh());

  // Usually each number has a text of its own; then no groups need merging.
  if (const auto shared = SharedTexts(pool, byValue.partitions[0].keys, found.partitions[0].keys)) {
    for (std::size_t i = 0; i < count; ++i) {
      found.partitions[i].keys.TakeShared(shared, byValue.partitions[i].keys);
      found.partitions[i].states = std::move(byValue.partitions[i].states);
    }
    return {};
  }
  std::atomic<bool> areExact = true;
  RETURN_IF_FAILED(RunJobs(pool, count, threads, [&](std::size_t i) {
    if (areExact && !found.partitions[i].keys.TakeExact(byValue.partitions[i].keys)) areExact = false;
    return Status();
  }));
  for (std::size_t i = 0; i < count; ++i) {
    auto& [keys, states] = found.partitions[i];
    areExact ? void(states = std::move(byValue.partitions[i].states)) : void(keys = keys.Fresh());
  }
  if (areExact) return {};

  std::vector<PartitionLists> lists(count);
  RETURN_IF_FAILED(RunJobs(pool, count, threads, [&](std::size_t i) {
    const GroupKeys& values = byValue.partitions[i].keys;
    GroupKeys texts = found.partitions[i].keys.Fresh();
    std::vector<std::uint16_t> partitions(values.Size());
    Effort effort;
    for (std::uint32_t group = 0; group < values.Size(); ++group) {
      effort.Spend(kEffort);
      partitions[group] = static_cast<std::uint16_t>(texts.PartitionOf(values, group, count));
    }
    if constexpr (requires(States states) { states.IndexByGroup(1u); }) {
      byValue.partitions[i].states.IndexByGroup(values.Size());
    }
    lists[i] = PartitionLists(partitions, count);
    return Status();
  }));
  return RunJobs(pool, count, threads, [&](std::size_t partition) {
    GroupKeys& keys = found.partitions[partition].keys;
    auto& states = found.partitions[partition].states;
    std::size_t most = 0;  // upper bound of the number of groups, rarely missed by much
    for (const PartitionLists& list : lists) most += list.Of(partition).size();
    if constexpr (requires { states.Reserve(most); }) states.Reserve(most);
    Effort effort;
    for (std::size_t i = 0; i < count; ++i) {
      const auto& values = byValue.partitions[i].keys;
      const auto& theirs = byValue.partitions[i].states;
      const std::span<const std::uint32_t> groups = lists[i].Of(partition);
      for (std::size_t k = 0; k < groups.size(); ++k) {
        effort.Spend(kEffort);
        if (k + kAhead < groups.size()) {  // their memory locations are random
          values.Prefetch(groups[k + kAhead]);
          if constexpr (requires { theirs[0u].data(); })
            __builtin_prefetch(theirs[groups[k + kAhead]].data());
        }
        const std::uint32_t mine = keys.Take(values, groups[k]);
        states.Grow(keys.Size());
        states.Merge(mine, theirs, groups[k]);
      }
    }
    return Status();
  });
}

}  // namespace zolt
