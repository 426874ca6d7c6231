// Counts the distinct numbers of very many groups in a single sorted pass. All rows of a group arrive
// together, so no hash table of all values is needed.
#pragma once

#include "groups/distinct_counts.h"

namespace zolt {

// `values` are the columns whose values are counted. The result is valid only if the function sets
// groupBy.sorted, with the groups at their owners; otherwise nothing was counted. Collective.
Status CountNumbersBySorting(RequestContext& ccx, const VisibleTable& visible,
                             std::span<const KeyColumn> values, GroupBy& groupBy,
                             const ColumnsPerGroup<ValueCounts>& fresh, DistinctGroups& groups);

}  // namespace zolt
