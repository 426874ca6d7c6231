// Maximum likelihood models of many small groups: rows are sent once to the process that owns their group,
// and a single thread searches for the parameters of a group.
#pragma once

#include "engines/models/likelihood_models.h"

namespace zolt {

// All members must outlive the fit.
struct PreparedFit {
  const FitOptions& options;
  const LikelihoodOptions& likelihood;
  const ModelSums& fresh;  // initial state for the sums at the start
};

// Like FitByLikelihood, after PrepareFit. Collective.
Status FitSmallGroups(RequestContext& ccx, ModelDesign& design, const PreparedFit& prepared,
                      FittedModels& fitted);

}  // namespace zolt
