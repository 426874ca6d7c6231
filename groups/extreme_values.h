// The largest and smallest numbers of a column, selected from its distinct values without creating a group
// for each of them.
#pragma once

#include "groups/top_groups.h"

namespace zolt {

// Whether the groups are the distinct values of a single numeric column and ranked only by that value.
bool IsExtremeValueQuery(const GroupBy& groupBy, const ScoreRule& rule);

// A faster equivalent of ScanTopGroups in this case. Collective.
Status ScanExtremeValues(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                         const ScoreRule& rule, const TopGroupsQuery& wanted, TopGroups& best);

}  // namespace zolt
