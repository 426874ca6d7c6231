// Ranges of columns, needed for bins and scaling.
#pragma once

#include <vector>

#include "numeric/statistics/summary_stats.h"
#include "request/request.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Computes minimum, maximum, number and sum of each column over the visible rows of `visible`, in all
// processes. A column without values has no range. Texts are only counted.
Status GetMinMax(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                 std::vector<SummaryStats>& ranges);

// Replaces missing ends of a range with the minimum or the maximum of the column over all rows. They stay
// missing if the column has no values. Collective.
Status FindEnds(RequestContext& ccx, const VisibleTable& visible, const qjVar& column, double& lowest,
                double& highest);

}  // namespace zolt
