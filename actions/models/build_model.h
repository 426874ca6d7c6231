#pragma once

#include "actions/models/fit_query.h"
#include "engines/models/design.h"

namespace zolt {

// Finds the variables that the client names, and builds the model design. Sets the parameters in `query`
// that depend on it: distribution, link, tables and scores. Checks the permission for every column.
Status BuildModel(RequestContext& ccx, FitQuery& query, ModelDesign& design);

}  // namespace zolt
