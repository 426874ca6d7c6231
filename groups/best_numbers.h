// The largest and smallest numbers of a column, selected from its distinct values without creating a group
// for each of them.
#pragma once

#include "groups/best.h"

namespace zolt {

// Whether the groups are the distinct values of a single numeric column and ranked only by that value.
bool AreBestNumbers(const GroupBy& groupBy, const ScoreRule& rule);

// A faster equivalent of ScanBest in this case. Collective.
Status ScanBestNumbers(RequestContext& ccx, const Work& work, GroupBy& groupBy, const ScoreRule& rule,
                       const BestWanted& wanted, BestGroups& best);

}  // namespace zolt
