#include "groups/list_levels.h"

#include "groups/scan_groups.h"

namespace zolt {

Status ListLevels(RequestContext& ccx, const Work& work, GroupBy& groupBy, LevelList& levels) {
  Groups<KeysAlone> found;
  RETURN_IF_FAILED(ScanGroups(ccx, work, groupBy, KeysAlone(), found, GroupsAt::General));
  std::vector<std::byte> saved;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const GroupPlace place : OrderGroups(found, groupBy.orders))
      found.Keys(place).Save(place.number, saved);
    return Status();
  }));
  return ShareLevels(ccx, groupBy.keys.front(), saved, levels);
}

Status ShareLevels(RequestContext& ccx, const KeyColumn& key, std::vector<std::byte>& saved,
                   LevelList& levels) {
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, saved);
  return Agreed(ccx, [&]() -> Status {
    const auto all = std::make_shared<GroupKeys>(std::span(&key, 1));
    for (std::span<const std::byte> rest = saved; !rest.empty();) {
      if (all->Load(rest) == kNoGroup) return ZOLT_E_INVALID_OPTION;
    }
    levels = all;
    return {};
  });
}

}  // namespace zolt
