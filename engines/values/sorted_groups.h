// Percentiles of many small groups: collects all values in a single pass and sorts them.
#pragma once

#include <span>

#include "engines/values/percentiles.h"

namespace zolt {

// Each process sorts the values of the groups that it owns. Sets `areFound` to false if a process would get
// too many values of large groups. Collective.
Status SortGroups(RequestContext& ccx, const Work& work, GroupBy& groupBy,
                  std::span<const ValuePlace> columns, const Cuts& cuts, KnownTo whom, Percentiles& found,
                  bool& areFound);

}  // namespace zolt
