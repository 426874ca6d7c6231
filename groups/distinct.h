// How many different values columns have in each group of rows, and how many rows miss them.
#pragma once

#include "groups/scan_groups.h"

namespace zolt {

struct ValueCounts {
  double distinct = 0;
  double missing = 0;

  void Add(double value) { missing += IsMissing(value); }
  void Merge(const ValueCounts& other) {
    distinct += other.distinct;
    missing += other.missing;
  }
};
using DistinctGroups = Groups<ColumnsPerGroup<ValueCounts>>;

// Counts values by their texts where a column has a format, else as they are. Missing values of each kind are
// values, too, when the request keeps them. `places` are those of the columns; `groupBy` is as before in the
// end. Collective.
Status CountDistinct(RequestContext& ccx, const std::vector<FormattedColumn>& columns,
                     const std::vector<WhereColumn>& places, GroupBy& groupBy, DistinctGroups& groups,
                     GroupsAt place = GroupsAt::General);

}  // namespace zolt
