// Statistics for all steps of timelines, also for those without rows. Each step has its place there from the
// beginning, so rows needn't look for their groups one by one.
#pragma once

#include "engines/aggregates/aggregates.h"
#include "engines/timelines/timelines.h"

namespace zolt {

// As ScanTimelines without gaps. Collective.
Status ScanAllSteps(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                    Groups<Aggregates>& found);
// The same for the steps that have rows.
Status ScanStepsWithRows(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                         Groups<Aggregates>& found);

}  // namespace zolt
