// Whether groups are for one worker each, or for all workers together.
#pragma once

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// Tells by a sample whether none of the groups has more than a small part of the rows that a request sees:
// then there are so many that each worker may as well have some groups as some rows. Collective.
Status AreSmallGroups(RequestContext& ccx, const Work& work, const GroupBy& groupBy, bool& areSmall);

}  // namespace zolt
