#pragma once

#include "actions/models/fit_question.h"
#include "engines/models/fitted_model.h"
#include "request/temporary.h"

namespace zolt {

// Makes a temporary table with a row for each one that the request sees: the columns that the client wants to
// keep, those of the model, and what the models say. Collective.
Status ScoreRows(RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                 const FittedModels& fitted, TemporaryTable& made);

}  // namespace zolt
