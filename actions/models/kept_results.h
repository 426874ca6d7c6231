#pragma once

#include "actions/models/fit_question.h"
#include "engines/models/fitted_model.h"
#include "request/temporary.h"
#include "results/model_tables.h"

namespace zolt {

// Makes a temporary table of all result tables that the client would get otherwise. Collective.
Status KeepResults(RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                   const FittedModels& fitted, const ModelReport& report, TemporaryTable& made);

// Makes a temporary table with a row for each model, and keeps the models with it. Collective.
Status KeepModels(RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                  const FittedModels& fitted, TemporaryTable& made);

}  // namespace zolt
