// The rows of the groups that a request wants, for engines that know no groups.
#pragma once

#include "groups/group_by.h"

namespace zolt {

// Whether it has chosen some in a table.
bool ChoosesGroups(const RequestContext& ccx);

// Leaves all others out of `work`. Collective.
Status KeepRowsOf(RequestContext& ccx, const GroupBy& groupBy, Work& work);

}  // namespace zolt
