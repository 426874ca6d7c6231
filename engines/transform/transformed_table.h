#pragma once

#include <vector>

#include "engines/transform/plan.h"
#include "request/temporary.h"

namespace zolt {

// Makes a table of the results, behind the weight, these columns and all that the transformations use. Values
// without a bin are missing there, or in bin 0. Collective.
Status MakeTransformedTable(RequestContext& ccx, const TransformPlan& plan,
                            const std::vector<const qjVar*>& carried, bool binsMissing, TemporaryTable& made);

}  // namespace zolt
