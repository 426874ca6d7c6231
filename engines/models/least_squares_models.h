// Least squares regression for each group of the rows that a request sees.
#pragma once

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"

namespace zolt {

// The coordinator gets the models. Fails with ZOLT_E_MODEL_TOO_LARGE, with a message in the journal, if one
// of them is too large. Collective.
Status FitLeastSquares(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       FittedModels& fitted);

}  // namespace zolt
