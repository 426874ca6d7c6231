// Result tables that describe transformations.
#pragma once

#include <vector>

#include "engines/transform/plan.h"
#include "host/api/results.h"

namespace zolt {

// Creates "TransInfo", "NumVarSummary", "NomVarSummary", "VarTransInfo" and, if totals of bins are available,
// "BinDetails".
std::vector<QJTable> TransformTables(const RequestContext& ccx, const TransformPlan& plan, bool binsMissing);

}  // namespace zolt
