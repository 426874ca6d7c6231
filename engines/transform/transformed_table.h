#pragma once

#include <vector>

#include "engines/transform/plan.h"
#include "request/temporary.h"

namespace zolt {

// Creates a table with the weight, the `carried` columns, all columns that the transformations use, and the
// results. Values without a bin are missing, or have bin 0 if `binsMissing`. Collective.
Status MakeTransformedTable(RequestContext& ccx, const TransformPlan& plan,
                            const std::vector<const qjVar*>& carried, bool binsMissing,
                            TemporaryTable& newTable);

}  // namespace zolt
