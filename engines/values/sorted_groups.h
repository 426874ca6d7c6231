// Percentiles of many small groups: collects all values in a single pass and sorts them.
#pragma once

#include <span>

#include "engines/values/percentiles.h"

namespace zolt {

// Each process sorts the values of the groups that it owns. Sets `areFound` to false if a process would get
// too many values of large groups. Collective.
Status SortGroups(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                  std::span<const ValueLocation> columns, const RequestedQuantiles& cuts,
                  ResultPlace recipients, Percentiles& found, bool& areFound);

}  // namespace zolt
