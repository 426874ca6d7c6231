#include "groups/list_levels.h"

#include "groups/scan_groups.h"

namespace zolt {

Status ListLevels(RequestContext& ccx, GroupBy& groupBy, LevelList& levels) {
  Groups<PartPerGroup<RowCount>> found;
  RETURN_IF_FAILED(ScanGroups(ccx, groupBy, PartPerGroup<RowCount>(), found));
  return Agreed(ccx, [&] {
    levels = {Numbering(found.AllKeys().front()->Column(0).IdentityLength())};
    for (const GroupPlace place : OrderGroups(found, groupBy.orders)) {
      (void)levels.identities.FindOrAdd(found.Keys(place).Column(0).Identity(place.number).data());
      levels.texts.emplace_back(found.Text(place, 0));
    }
    return Status();
  });
}

}  // namespace zolt
