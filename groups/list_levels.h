// Lists all levels of a column, or all groups, in all processes.
#pragma once

#include <memory>

#include "groups/group_by.h"
#include "groups/keys.h"

namespace zolt {

// Groups numbered in their sort order.
using LevelList = std::shared_ptr<const GroupKeys>;

// Lists the groups of the rows of `visible`, or the levels in case of a single column, for all processes.
// Fails with ZOLT_W_GROUP_LIMIT if there are too many. Collective.
Status ListLevels(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, LevelList& levels);

// The same, but if there are more than `most`, only `count` is set.
Status ListFewLevels(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, std::size_t most,
                     std::size_t& count, LevelList& levels);

// Broadcasts the coordinator's levels, which `saved` contains in serialized form. Collective.
Status ShareLevels(RequestContext& ccx, std::span<const KeyColumn> keys, std::vector<std::byte>& saved,
                   LevelList& levels);

}  // namespace zolt
