#pragma once

#include "engines/transform/plan.h"
#include "host/api/results.h"
#include "request/log_items.h"

namespace zolt {

// Generates a program that applies the same transformations to other rows. Its variables have the names that
// the columns of a new table would have.
QJTable TransformProgram(const RequestContext& ccx, const TransformPlan& plan, bool binsMissing,
                         const CodeGenOptions& options);

}  // namespace zolt
