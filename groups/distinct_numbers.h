// Counts the different numbers of groups that have few rows each, in one pass: all rows of a group come
// together, and nobody needs a table of all values.
#pragma once

#include "groups/distinct.h"

namespace zolt {

// Whether that is less work than to look for the values of each group among those of all. `values` are the
// columns whose values are counted.
Status HaveFewRows(RequestContext& ccx, const Work& work, const GroupBy& groupBy,
                   std::span<const KeyColumn> values, std::size_t leastGroups, bool& areFew);

// For a process that has all rows.
Status CountNumbers(RequestContext& ccx, const Work& work, std::span<const KeyColumn> values,
                    GroupBy& groupBy, const ColumnsPerGroup<ValueCounts>& fresh, DistinctGroups& groups);

}  // namespace zolt
