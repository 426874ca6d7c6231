// The largest and the smallest numbers of a column. They are found among its different values, most of which
// need no group then.
#pragma once

#include "groups/best.h"

namespace zolt {

// Whether groups are ranked by nothing but such a number.
bool AreBestNumbers(const GroupBy& groupBy, const ScoreRule& rule);

// The same as ScanBest then. Collective.
Status ScanBestNumbers(RequestContext& ccx, const Work& work, GroupBy& groupBy, const ScoreRule& rule,
                       const BestWanted& wanted, BestGroups& best);

}  // namespace zolt
