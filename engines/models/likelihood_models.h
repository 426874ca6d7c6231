// Generalized linear models for each group of the rows that a request sees, by maximum likelihood.
#pragma once

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"

namespace zolt {

struct LikelihoodOptions {
  Family family;
  NewtonSearch::Limits limits{};
  double mostSeconds = std::numeric_limits<double>::max();
  bool isTotal = false;  // the objective is that of all rows, not their mean
};

// The process that talks to the client gets the models. A model that has found no maximum is no failure.
// Fails as FitLeastSquares does, and for responses that the distribution doesn't have. Collective.
Status FitByLikelihood(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       const LikelihoodOptions& likelihood, FittedModels& fitted);

}  // namespace zolt
