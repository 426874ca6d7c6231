// How many different values columns have in each group of rows, and how many rows miss them.
#pragma once

#include <algorithm>
#include <span>

#include "groups/scan_groups.h"
#include "groups/short_values.h"

namespace zolt {

using DistinctGroups = Groups<ColumnsPerGroup<ValueCounts>>;

// Values are told apart by their texts where a column has a format, else as they are. Missing ones of each
// kind are values, too, when the request keeps them.
struct DistinctQuestion {
  std::vector<FormattedColumn> columns;
  // With these, a value counts once in every partition of the table, and the partitions that have rows of the
  // group are counted first, as if they were values of a column.
  std::vector<FormattedColumn> partitionBy{};

  // Where rows have what is counted.
  std::vector<ValuePlace> Places() const;
};

// `places` are those of the question; `groupBy` is as before in the end. Collective.
Status CountDistinct(RequestContext& ccx, const Work& work, const DistinctQuestion& question,
                     const std::vector<ValuePlace>& places, GroupBy& groupBy, DistinctGroups& groups,
                     GroupsAt place = GroupsAt::General);

}  // namespace zolt
