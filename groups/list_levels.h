// All levels of a column, for those who want to know where each stands among them.
#pragma once

#include <memory>

#include "groups/group_by.h"
#include "groups/keys.h"

namespace zolt {

// Groups of one column, numbered in the order of its levels.
using LevelList = std::shared_ptr<const GroupKeys>;

// The levels that the rows of `work` have in the only column of `groupBy`; all processes get them. Fails with
// ZOLT_W_GROUP_LIMIT when there are too many. Collective.
Status ListLevels(RequestContext& ccx, const Work& work, GroupBy& groupBy, LevelList& levels);

// Gives all processes the levels that the one has which talks to the client, saved one after the other.
// Collective.
Status ShareLevels(RequestContext& ccx, const KeyColumn& key, std::vector<std::byte>& saved,
                   LevelList& levels);

}  // namespace zolt
