#pragma once

#include "actions/models/fit_question.h"
#include "engines/models/design.h"

namespace zolt {

// Finds the variables that the client names, and builds the model design. Sets the parameters in `question`
// that depend on it: distribution, link, tables and scores. Checks the permission for every column.
Status BuildModel(RequestContext& ccx, FitQuestion& question, ModelDesign& design);

}  // namespace zolt
