// Generalized linear models by maximum likelihood, for each group of the rows that a request sees.
#pragma once

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"

namespace zolt {

struct LikelihoodOptions {
  Family family;
  NewtonSearch::Limits limits{};
  double mostSeconds = std::numeric_limits<double>::max();
  bool isTotal = false;  // the objective is the sum over rows, not their mean
  // Finds the maximum also for skewed responses and outliers, predicts counts also if some of their means
  // tend to 0, finds standard errors and tests also if some parameters diverge, and fits logistic models
  // again after each removed effect.
  bool isRobust = false;
};

// The coordinator gets the models. Not finding a maximum isn't an error. Fails like FitLeastSquares, and if
// the distribution doesn't allow a response. Collective.
Status FitByLikelihood(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       const LikelihoodOptions& likelihood, FittedModels& fitted);

}  // namespace zolt
