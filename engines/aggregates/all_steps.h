// Statistics for all steps of timelines, also for those without rows. Each step has its place there from the
// beginning, so rows needn't look for their groups one by one.
#pragma once

#include "engines/aggregates/aggregates.h"
#include "engines/timelines/timelines.h"

namespace zolt {

// Into how many parts that cuts a line without other keys. Where windows reach into those of other processes
// they are so long that little of them has to be in two.
std::size_t CountPartsOfLine(Communicator& grid, const GroupBy& groupBy, const Aggregates& fresh);

// As ScanTimelines without gaps. Collective.
Status ScanAllSteps(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                    Groups<Aggregates>& found);
// The same for the steps that have rows.
Status ScanStepsWithRows(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                         Groups<Aggregates>& found);

}  // namespace zolt
