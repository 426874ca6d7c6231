// Restricts a request to the rows of its selected groups, for algorithms that don't group.
#pragma once

#include "groups/group_by.h"

namespace zolt {

// Whether the request selects groups by a table.
bool SelectsGroups(const RequestContext& ccx);

// Removes the rows of all other groups from `visible`. Collective.
Status KeepSelectedGroups(RequestContext& ccx, const GroupBy& groupBy, VisibleTable& visible);

}  // namespace zolt
