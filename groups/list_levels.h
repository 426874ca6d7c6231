// All levels of a column, or all groups, for those who want to know where each stands among them.
#pragma once

#include <memory>

#include "groups/group_by.h"
#include "groups/keys.h"

namespace zolt {

// Numbered in their order.
using LevelList = std::shared_ptr<const GroupKeys>;

// The groups that the rows of `work` make, of one column its levels; all processes get them. Fails with
// ZOLT_W_GROUP_LIMIT when there are too many. Collective.
Status ListLevels(RequestContext& ccx, const Work& work, GroupBy& groupBy, LevelList& levels);

// The same, but where there are more than `most` only their number is told.
Status ListFewLevels(RequestContext& ccx, const Work& work, GroupBy& groupBy, std::size_t most,
                     std::size_t& count, LevelList& levels);

// Gives all processes the levels that the one has which talks to the client, saved one after the other.
// Collective.
Status ShareLevels(RequestContext& ccx, std::span<const KeyColumn> keys, std::vector<std::byte>& saved,
                   LevelList& levels);

}  // namespace zolt
