#pragma once

#include "actions/models/fit_question.h"
#include "engines/models/fitted_model.h"
#include "request/temporary.h"
#include "results/model_tables.h"

namespace zolt {

// Stores all result tables in one temporary table instead of sending them. Collective.
Status KeepResults(RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                   const FittedModels& fitted, const ModelReport& report, TemporaryTable& made);

// Creates a temporary table with a row for each model, and attaches the models to it. Collective.
Status KeepModels(RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                  const FittedModels& fitted, TemporaryTable& made);

}  // namespace zolt
