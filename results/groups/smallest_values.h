// Representative values for key texts, for results that contain both.
#pragma once

#include <algorithm>
#include <vector>

#include "groups/group_by.h"
#include "groups/merge_groups.h"
#include "groups/serialization.h"
#include "scan/merge_objects.h"

namespace zolt {

// If several values have the same text, each partition knows only the smallest one that it has received. This
// assigns the smallest value of all groups to every partition. Collective.
template <typename States>
Status ShareSmallestValues(RequestContext& ccx, const GroupBy& groupBy, GroupsAt place,
                           Groups<States>& groups) {
  const std::vector<KeyColumn>& keys = groupBy.keys;
  if (keys.size() < 2 || std::ranges::none_of(keys, &KeyColumn::HidesValue)) return {};
  std::vector<Levels> all(keys.begin(), keys.end());
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const auto& partition : groups.partitions) {
      for (std::size_t i = 0; i < keys.size(); ++i) {
        const Levels& levels = partition.keys.Column(i);
        for (std::uint32_t level = 0; level < levels.Size(); ++level) (void)all[i].Take(levels, level);
      }
    }
    return Status();
  }));
  for (std::size_t i = 0; place == GroupsAt::Owners && i < keys.size(); ++i) {
    RETURN_IF_FAILED(MergeObjects(ccx.Grid(), all[i]));
    RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), all[i]));
  }
  return Agreed(ccx, [&] {
    std::vector<std::byte> key;
    for (auto& partition : groups.partitions) {
      for (std::uint32_t group = 0; group < partition.keys.Size(); ++group) {
        key.clear();
        for (std::size_t i = 0; i < keys.size(); ++i) {
          const std::string_view identity = partition.keys.Column(i).Identity(partition.keys.Level(group, i));
          all[i].Save(all[i].Find(identity), key);
        }
        std::span<const std::byte> bytes = key;
        (void)partition.keys.Load(bytes);  // updates the existing group
      }
    }
    return Status();
  });
}

}  // namespace zolt
