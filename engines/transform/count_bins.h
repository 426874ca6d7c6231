// Computes totals and class counts of all bins in one pass over the rows.
#pragma once

#include "engines/transform/plan.h"
#include "engines/transform/transformed_series.h"

namespace zolt {

// Does nothing if no transformation needs them. Collective; all processes get the same result.
Status CountBins(RequestContext& ccx, const WeightedRows& rows, TransformPlan& plan);

}  // namespace zolt
