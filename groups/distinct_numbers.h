// Counts the different numbers of very many groups in one pass: all rows of a group come together, and nobody
// needs a table of all values.
#pragma once

#include "groups/distinct.h"

namespace zolt {

// `values` are the columns whose values are counted. Finds nothing unless it leaves the grouping sorted, with
// the groups at their owners. Collective.
Status CountNumbersIfMany(RequestContext& ccx, const Work& work, std::span<const KeyColumn> values,
                          GroupBy& groupBy, const ColumnsPerGroup<ValueCounts>& fresh,
                          DistinctGroups& groups);

}  // namespace zolt
