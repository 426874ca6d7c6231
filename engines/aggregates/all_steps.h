// Statistics for all steps of time series, including those without rows. The steps of a series are an array,
// so rows find their groups without a hash lookup.
#pragma once

#include "engines/aggregates/aggregates.h"
#include "engines/time_series/time_series.h"

namespace zolt {

// Whether rows can be buffered with their steps. If not, they are grouped like any others.
bool CanBufferSteps(const GroupBy& groupBy, const Aggregates& fresh);

// Like ScanTimeSeries without gaps, for series with keys other than the time. Collective.
Status ScanAllSteps(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                    StepLimit most, Groups<Aggregates>& found);

}  // namespace zolt
