// Counts what is in the bins of all columns in one pass over the rows.
#pragma once

#include "engines/transform/made_series.h"
#include "engines/transform/plan.h"

namespace zolt {

// Fills in totals and classes. Nothing happens where nobody needs them. Collective; all processes get the
// same.
Status CountBins(RequestContext& ccx, const WeightedRows& rows, TransformPlan& plan);

}  // namespace zolt
