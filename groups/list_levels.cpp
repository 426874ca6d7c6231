/*
 * Gathers the groups of a scan in the last process of the grid, serializes them there in sort
 * order and broadcasts the bytes, from which each process builds its own key object with the same
 * numbering.
 */
#include "groups/list_levels.h"

#include <limits>

#include "groups/scan_groups.h"

namespace zolt {

Status ListLevels(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, LevelList& levels) {
  std::size_t count;
  return ListFewLevels(ccx, visible, groupBy, std::numeric_limits<std::size_t>::max(), count, levels);
}

Status ListFewLevels(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, std::size_t most,
                     std::size_t& count, LevelList& levels) {
  Groups<KeysAlone> found;
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, KeysAlone(), found, GroupsAt::General));
  // After the merge only the last process still holds groups, so the sum is their total. All
  // processes get it and thus take the same branch below.
  count = static_cast<std::size_t>(ccx.Grid().Sum(static_cast<std::int64_t>(found.Size())));
  if (count > most) return {};
  std::vector<std::byte> saved;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const GroupPlace place : OrderGroups(found, groupBy.orders))
      found.Keys(place).Save(place.number, saved);
    return Status();
  }));
  return ShareLevels(ccx, groupBy.keys, saved, levels);
}

Status ShareLevels(RequestContext& ccx, std::span<const KeyColumn> keys, std::vector<std::byte>& saved,
                   LevelList& levels) {
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, saved);
  return Agreed(ccx, [&]() -> Status {
    const auto all = std::make_shared<GroupKeys>(keys);
    // Each Load takes one group off the front, so the order of the bytes determines the numbers.
    // `levels` stays unchanged if one can't be read.
    for (std::span<const std::byte> rest = saved; !rest.empty();) {
      if (all->Load(rest) == kNoGroup) return ZOLT_E_INVALID_OPTION;
    }
    levels = all;
    return {};
  });
}

}  // namespace zolt
