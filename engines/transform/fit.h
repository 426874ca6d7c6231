// Fits transformations to the rows: imputed values, bounds for outliers, location and scale, bins and their
// association with a target.
#pragma once

#include "engines/transform/plan.h"

namespace zolt {

// Reads the rows of `visible`. Collective; all processes get the same result.
Status FitTransforms(RequestContext& ccx, const VisibleTable& visible, TransformPlan& plan);

}  // namespace zolt
