// Chooses whether to parallelize over groups or within them.
#pragma once

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// Estimates by a sample whether every group has only a small part of the visible rows. Then there are so many
// groups that each thread can process whole groups. Collective.
Status AreSmallGroups(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                      bool& areSmall);

}  // namespace zolt
