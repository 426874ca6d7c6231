// Models of many groups by maximum likelihood, none of which has many of the rows: these go to the process
// that owns their group once, and a single worker searches for the parameters of a group.
#pragma once

#include "engines/models/likelihood_models.h"

namespace zolt {

// All of these are the caller's.
struct PreparedFit {
  const FitOptions& options;
  const LikelihoodOptions& likelihood;
  const ModelSums& fresh;  // for the start of a search
};

// As FitByLikelihood, after PrepareFit. Collective.
Status FitSmallGroups(RequestContext& ccx, ModelDesign& design, const PreparedFit& prepared,
                      FittedModels& fitted);

}  // namespace zolt
