// Counts the distinct and the missing values of columns in each group of rows.
#pragma once

#include <algorithm>
#include <span>

#include "groups/scan_groups.h"
#include "groups/short_values.h"

namespace zolt {

// One ValueCounts for each group and column.
using DistinctGroups = Groups<ColumnsPerGroup<ValueCounts>>;

// The columns whose values are counted. Values of a formatted column are distinguished by their texts, those
// of other columns by value. Each kind of missing value counts as a value if the request keeps missing
// values.
struct DistinctQuery {
  std::vector<FormattedColumn> columns;
  // If not empty, each value counts once in every partition of the table, and the first count is the number
  // of partitions in which the group has rows, as if the partition were a column.
  std::vector<FormattedColumn> partitionBy{};

  // Locations of the counted columns.
  std::vector<ValueLocation> Places() const;
};

// `places` must be query.Places(); `groupBy` is unchanged on return. Collective.
Status CountDistinct(RequestContext& ccx, const VisibleTable& visible, const DistinctQuery& query,
                     const std::vector<ValueLocation>& places, GroupBy& groupBy, DistinctGroups& groups,
                     GroupsAt place = GroupsAt::General);

}  // namespace zolt
