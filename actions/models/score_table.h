#pragma once

#include "actions/models/fit_query.h"
#include "engines/models/fitted_model.h"
#include "request/temporary.h"

namespace zolt {

// Creates a temporary table with a row for each visible one: the columns that the client has selected, those
// of the model, and the predictions. Collective.
Status ScoreRows(RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                 const FittedModels& fitted, TemporaryTable& newTable);

}  // namespace zolt
