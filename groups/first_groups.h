// Answers about groups that their owners have, of which a client may want the first ones only.
#pragma once

#include "groups/group_by.h"
#include "groups/over_grid.h"
#include "request/wire.h"

namespace zolt {

// Brings groups to the process that talks to the client, and `order` is what choose() says there: the groups
// that he gets, of those that a process has. Of very many each owner sends only those that it would choose.
// Collective.
template <typename Parts, typename Choose>
Status ChooseAtGeneral(RequestContext& ccx, const GroupBy& groupBy, Groups<Parts>& groups, Choose choose,
                       std::vector<GroupPlace>& order) {
  const auto keepChosen = [&] {
    Groups<Parts> kept(groupBy.keys, groups.partitions.front().parts, groups.partitions.size());
    for (const auto [partition, number] : choose()) {
      const ByGroup<Parts>& from = groups.partitions[partition];
      ByGroup<Parts>& to = kept.partitions[partition];
      const std::uint32_t group = to.keys.Take(from.keys, number);
      to.parts.Grow(to.keys.Size());
      to.parts.Merge(group, from.parts, number);
    }
    groups = std::move(kept);
    return Status();
  };
  // Then all processes see their groups in the same order.
  const bool mayChoose = groupBy.sorted == Sorted::AsWanted;
  if (mayChoose && ccx.Grid().Size() > 1 && ccx.header.resultLimit > 0)
    RETURN_IF_FAILED(Agreed(ccx, keepChosen));
  RETURN_IF_FAILED(MergeOverGrid(ccx, groups, GroupsAt::General));
  return AtGeneral(ccx, [&] { return order = choose(), Status(); });
}

}  // namespace zolt
