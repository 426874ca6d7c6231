// Statistics for the steps of time series that have rows. In small tables most rows have a step of their own,
// so sorting is faster than hashing: groups are then listed in the order of the result.
#pragma once

#include "engines/aggregates/aggregates.h"
#include "groups/scan_groups.h"

namespace zolt {

// Like ScanGroups, for keys besides the time. Collective.
Status ScanStepsWithRows(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                         Groups<Aggregates>& found);

}  // namespace zolt
