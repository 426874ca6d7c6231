// What transformations have found and done, as tables for people.
#pragma once

#include <vector>

#include "engines/transform/plan.h"
#include "host/api/results.h"

namespace zolt {

// "TransInfo", "NumVarSummary", "NomVarSummary", "VarTransInfo" and, if totals of bins are there,
// "BinDetails".
std::vector<QJTable> TransformTables(const RequestContext& ccx, const TransformPlan& plan, bool binsMissing);

}  // namespace zolt
