// Least squares for each group of the rows that a request sees.
#pragma once

#include <limits>
#include <optional>

#include "engines/models/fitted_model.h"

namespace zolt {

struct FitOptions {
  bool testEffects = false;
  bool testIntercept = false;
  std::int32_t testColumnLimit = 300;  // effects with more aren't tested
  std::int32_t parameterLimit = std::numeric_limits<std::int32_t>::max();
  std::optional<double> stayLevel;  // of effects that are to stay in the model; none: all do
};

// The process that talks to the client gets the models. Fails with ZOLT_E_MODEL_9D8, journaled, when one of
// them is too large. Collective.
Status FitLeastSquares(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       FittedModels& fitted);

}  // namespace zolt
