// The ranges of columns, which actions need before they divide values into bins or scale them.
#pragma once

#include <vector>

#include "numeric/statistics/summary_stats.h"
#include "request/request.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// The smallest and the largest value of each column, their number and sum, over the rows of `work` that a
// request sees; all its processes get them. A column without values has no range. Texts are only counted.
Status GetMinMax(RequestContext& ccx, const Work& work, const std::vector<const qjVar*>& columns,
                 std::vector<SummaryStats>& ranges);

// Fills in those ends of a range that are missing, with those of the column's values in all rows. They stay
// missing where it has none. Collective.
Status FindEnds(RequestContext& ccx, const Work& work, const qjVar& column, double& lowest, double& highest);

}  // namespace zolt
