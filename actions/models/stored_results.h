#pragma once

#include "actions/models/fit_query.h"
#include "engines/models/fitted_model.h"
#include "request/temporary.h"
#include "results/model_tables.h"

namespace zolt {

// Stores all result tables in one temporary table instead of sending them. Collective.
Status StoreResults(RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                    const FittedModels& fitted, const ModelReport& report, TemporaryTable& newTable);

// Creates a temporary table with a row for each model, and attaches the models to it. Collective.
Status StoreModels(RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                   const FittedModels& fitted, TemporaryTable& newTable);

}  // namespace zolt
