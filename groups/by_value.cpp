/*
 * Picks the key columns to group by value first, and supplies two steps for turning those groups
 * into groups by text. KnowAllValues builds on the choice of KeysByValue, while GroupByTexts first
 * asks SharedTexts and uses PartitionLists if groups have to be merged.
 */
#include "groups/by_value.h"

namespace zolt {

std::vector<KeyColumn> KeysByValue(const GroupBy& groupBy) {
  if (groupBy.chosen) return {};  // identified by their texts
  std::vector<KeyColumn> keys = groupBy.keys;
  bool isAny = false;
  for (KeyColumn& key : keys) {
    if (key.place.isText || key.format || key.IsDivided() || key.byValue) continue;
    isAny = key.byValue = true;
  }
  return isAny ? keys : std::vector<KeyColumn>();
}

bool KnowAllValues(const GroupBy& groupBy) {
  const bool mayBeDivided = groupBy.mergeLimit > 0 || groupBy.IsTooMany(kNoGroup);  // then texts may decide
  const std::vector<KeyColumn> keys = KeysByValue(groupBy);
  return !mayBeDivided && !keys.empty() && std::ranges::all_of(keys, &KeyColumn::ShowsRaw);
}

GroupKeys::SharedLevels SharedTexts(ThreadPool& pool, const GroupKeys& values, const GroupKeys& texts) {
  if (!values.Shared()) return {};
  const std::size_t count = texts.ColumnCount();
  const auto shared = std::make_shared<std::vector<Levels>>();
  for (std::size_t i = 0; i < count; ++i) shared->emplace_back(texts.Column(i).Key());
  std::atomic<bool> areExact = true;
  const Status status = RunJobs(pool, count, count, [&](std::size_t i) {
    if (!(*shared)[i].TakeExact(values.Column(i))) areExact = false;
    return Status();
  });
  if (status.Failed()) throw Interrupted{status};
  return areExact ? shared : GroupKeys::SharedLevels();
}

PartitionLists::PartitionLists(std::span<const std::uint16_t> ofGroups, std::size_t partitions)
    : groups(ofGroups.size()), ends(partitions + 1) {
  // Counts go one place up, so that the sums give each partition's begin; placing its groups then
  // moves that to its end. Partitions 1, 0, 1 give counts 0, 1, 2, sums 0, 1, 3, groups 1, 0, 2
  // and ends 1, 3, 3.
  for (const std::uint16_t partition : ofGroups) ++ends[partition + 1u];
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  for (std::uint32_t group = 0; group < ofGroups.size(); ++group) groups[ends[ofGroups[group]]++] = group;
}

}  // namespace zolt
