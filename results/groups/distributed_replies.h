// Replies about groups that stay distributed. Each process serializes the results of the groups that it owns;
// the coordinator forwards them in the order of all groups and buffers only a few at a time.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// Sorts the groups of all processes. The coordinator gets the order, where `partition` is the rank of the
// group's owner and `number` the group's number there; the other processes get nothing. Collective.
Status SortDistributedGroups(RequestContext& ccx, const GroupBy& groupBy, const GroupKeys& mine,
                             std::vector<GroupPlace>& order);

// Appends the client's record of a group of this process. Called by several threads at once.
using SerializeGroup = std::function<void(std::uint32_t group, std::vector<std::byte>& bytes)>;

// Sends the results in this order. Collective.
Status SendFromOwners(RequestContext& ccx, std::span<const GroupPlace> order,
                      const SerializeGroup& serialize);

}  // namespace zolt
