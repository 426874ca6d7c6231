// Percentiles of many small groups, whose values are all sorted at once in a single pass over the rows.
#pragma once

#include <cstdint>
#include <span>

#include "engines/values/percentiles.h"

namespace zolt {

inline constexpr std::int64_t kMostSorted = 1 << 24;  // values in the memory of one process

// Each process sorts the values of the groups that it owns. `areFew` becomes false, and nothing is found,
// where one of them would get too many. Collective.
Status SortGroups(RequestContext& ccx, const Work& work, GroupBy& groupBy,
                  std::span<const ValuePlace> columns, const Cuts& cuts, KnownTo whom, Percentiles& found,
                  bool& areFew);

}  // namespace zolt
