// Answers about groups that stay with their owners. Each makes what the client gets of its own, and the
// process that talks to the client passes that on, in the order of all groups: so it has never more than a
// few answers.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// Gives the process that talks to the client the order of the groups of all processes: which one has a group,
// in the place of a partition, and its number there. The others get nothing. Collective.
Status OrderGroupsOfAll(RequestContext& ccx, const GroupBy& groupBy, const GroupKeys& mine,
                        std::vector<GroupPlace>& order);

// Appends what the client gets of a group of this process. Called by all workers.
using AnswerOfGroup = std::function<void(std::uint32_t group, std::vector<std::byte>& bytes)>;

// Sends the answers in that order. Collective.
Status SendFromOwners(RequestContext& ccx, std::span<const GroupPlace> order, const AnswerOfGroup& answerOf);

}  // namespace zolt
