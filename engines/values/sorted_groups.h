// Percentiles of many small groups, whose values are all sorted at once in a single pass over the rows.
#pragma once

#include <span>

#include "engines/values/percentiles.h"

namespace zolt {

// Each process sorts the values of the groups that it owns. Nothing is found where one of them would get too
// many values of large groups. Collective.
Status SortGroups(RequestContext& ccx, const Work& work, GroupBy& groupBy,
                  std::span<const ValuePlace> columns, const Cuts& cuts, KnownTo whom, Percentiles& found,
                  bool& areFound);

}  // namespace zolt
