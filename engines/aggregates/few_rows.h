// Statistics for those steps of timelines that have rows. Where these are few, most are alone in their steps:
// they are sorted then, and their groups listed in the order of the answer.
#pragma once

#include "engines/aggregates/aggregates.h"
#include "groups/scan_groups.h"

namespace zolt {

// As ScanGroups. There are other keys than the time. Collective.
Status ScanStepsWithRows(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                         Groups<Aggregates>& found);

}  // namespace zolt
