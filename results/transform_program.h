#pragma once

#include "engines/transform/plan.h"
#include "host/api/results.h"
#include "request/log_items.h"

namespace zolt {

// A program that does the same to other rows as transformations have done to these. Its results have the
// names that columns of a new table would have.
QJTable TransformProgram(const RequestContext& ccx, const TransformPlan& plan, bool binsMissing,
                         const CodeGenOptions& options);

}  // namespace zolt
