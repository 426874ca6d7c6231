// The order of few groups over all processes, each of which has some of them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// Where the groups of this process stand among those of all, one after the other in their own order. Nothing
// where this process has them all, or they are so many that nobody reads them one by one. Collective.
Status NumberFewGroups(RequestContext& ccx, const GroupBy& groupBy,
                       std::span<const GroupKeys* const> partitions, std::vector<std::int64_t>& numbers);

}  // namespace zolt
