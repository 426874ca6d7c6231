#include "groups/by_value.h"

namespace zolt {

std::vector<KeyColumn> KeysByValue(const GroupBy& groupBy) {
  if (groupBy.chosen) return {};  // by their texts
  std::vector<KeyColumn> keys = groupBy.keys;
  bool isAny = false;
  for (KeyColumn& key : keys) {
    if (key.axis) return {};
    if (key.place.isText || key.format || key.bins || key.byValue) continue;
    isAny = key.byValue = true;
  }
  return isAny ? keys : std::vector<KeyColumn>();
}

bool KnowAllValues(const GroupBy& groupBy) {
  const bool mayBeDivided = groupBy.mergeLimit > 0 || groupBy.IsTooMany(kNoGroup);  // then texts may decide
  const std::vector<KeyColumn> keys = KeysByValue(groupBy);
  return !mayBeDivided && !keys.empty() && std::ranges::all_of(keys, &KeyColumn::ShowsRaw);
}

PartitionLists::PartitionLists(std::span<const std::uint16_t> ofGroups, std::size_t partitions)
    : groups(ofGroups.size()), ends(partitions + 1) {
  for (const std::uint16_t partition : ofGroups) ++ends[partition + 1u];
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  for (std::uint32_t group = 0; group < ofGroups.size(); ++group) groups[ends[ofGroups[group]]++] = group;
}

}  // namespace zolt
