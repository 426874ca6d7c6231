// Finds in the rows what transformations need to know: what is imputed, what is an outlier, where the middle
// is, where bins end, and how much they tell about a target.
#pragma once

#include "engines/transform/plan.h"

namespace zolt {

// In those of `work`. Collective; all processes get the same.
Status FitTransforms(RequestContext& ccx, const Work& work, TransformPlan& plan);

}  // namespace zolt
