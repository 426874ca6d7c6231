#pragma once

#include "actions/models/fit_question.h"
#include "engines/models/design.h"

namespace zolt {

// Finds the variables that a client names and makes a design of them. What follows from it for the question
// is written there: distribution, link, tables and scores. Every column is one that the request may use.
Status BuildModel(RequestContext& ccx, FitQuestion& question, ModelDesign& design);

}  // namespace zolt
