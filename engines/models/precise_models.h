// Refits ill-conditioned models in double-double arithmetic: models in which class levels nearly explain
// numeric variables, or seem to. Origins of cells prevent that for one class at no cost, but not for two
// classes at once, for slopes by another class, or if selection may remove the class.
#pragma once

#include "engines/models/fit_design.h"
#include "engines/models/likelihood_models.h"

namespace zolt {

// Whether a fit of all effects may have lost too much precision. Models with too many columns aren't checked.
bool MayBeIllConditioned(const ClassColumns& classes, std::int32_t columns);
bool IsIllConditioned(const ModelDesign& design, const ClassColumns& classes, const FittedModel& model,
                      const LinearFit& fit);
// Whether any process has an ill-conditioned model. Collective.
bool HaveIllConditioned(RequestContext& ccx, const FittedModels& fitted);

// Options and starting point of a maximum-likelihood fit.
struct LikelihoodSearch {
  const LikelihoodOptions& options;
  const SearchStart& start;
};
// Refits ill-conditioned models of the coordinator. `search` is null for least squares. Collective.
Status RefitIllConditioned(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                           const LikelihoodSearch* search, FittedModels& fitted);

}  // namespace zolt
