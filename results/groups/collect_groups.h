// Collects distributed groups in the coordinator if the client may want only the first ones.
#pragma once

#include "groups/group_by.h"
#include "groups/merge_groups.h"
#include "request/wire.h"

namespace zolt {

// Sends the groups to the coordinator and sets `order` there to the result of choose(), which selects and
// sorts the groups of a process for the client. If there are very many groups, each owner sends only those
// that choose() selects from its own. Collective.
template <typename States, typename Choose>
Status CollectSelectedGroups(RequestContext& ccx, const GroupBy& groupBy, Groups<States>& groups,
                             Choose choose, std::vector<GroupPlace>& order) {
  const auto keepChosen = [&] {
    Groups<States> selected(groupBy.keys, groups.partitions.front().states, groups.partitions.size());
    for (const auto [partition, number] : choose()) {
      const GroupedStates<States>& from = groups.partitions[partition];
      GroupedStates<States>& to = selected.partitions[partition];
      const std::uint32_t group = to.keys.Take(from.keys, number);
      to.states.Grow(to.keys.Size());
      to.states.Merge(group, from.states, number);
    }
    groups = std::move(selected);
    return Status();
  };
  // Only then all processes sort their groups in the same order.
  const bool mayChoose = groupBy.sorted == Sorted::AsWanted;
  if (mayChoose && ccx.Grid().Size() > 1 && ccx.header.resultLimit > 0)
    RETURN_IF_FAILED(Agreed(ccx, keepChosen));
  RETURN_IF_FAILED(MergeOverGrid(ccx, groups, GroupsAt::General));
  return AtGeneral(ccx, [&] { return order = choose(), Status(); });
}

}  // namespace zolt
