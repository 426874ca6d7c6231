// Statistics for all steps of timelines, also for those without rows. Each step has its place there from the
// beginning, so rows needn't look for their groups one by one.
#pragma once

#include "engines/aggregates/aggregates.h"
#include "engines/timelines/timelines.h"

namespace zolt {

// Whether rows can wait with their steps. Otherwise they are grouped as any others.
bool MayKeepSteps(const GroupBy& groupBy, const Aggregates& fresh);

// As ScanTimelines without gaps, for lines that have keys. Collective.
Status ScanAllSteps(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                    Groups<Aggregates>& found);

}  // namespace zolt
