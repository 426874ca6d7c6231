// A second look at models whose numbers the levels of their classes nearly explain, or seem to. Origins of
// cells make up for one class at no cost; they can't for two at once, for the slopes of another class, or
// when selection may take their class away. Such models are fitted anew with twice the digits.
#pragma once

#include "engines/models/fit_design.h"
#include "engines/models/likelihood_models.h"

namespace zolt {

// Whether a fit of all effects of a model may have lost too much. Of many columns nobody asks.
bool MayBeDoubted(const ClassColumns& classes, std::int32_t columns);
bool IsDoubtful(const ModelDesign& design, const ClassColumns& classes, const FittedModel& model,
                const LinearFit& fit);
// In any process. Collective.
bool HaveDoubts(RequestContext& ccx, const FittedModels& fitted);

struct LikelihoodSearch {
  const LikelihoodOptions& options;
  const SearchStart& start;
};
// Of models that the process has that talks to the client. Least squares have no `search`. Collective.
Status SettleDoubts(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                    const LikelihoodSearch* search, FittedModels& fitted);

}  // namespace zolt
