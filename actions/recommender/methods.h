// The methods of a recommender. All processes know which there are and how they were built; what they have
// learned lies where clients are talked to.
#pragma once

#include <vector>

#include "actions/recommender/found.h"

namespace zolt {

// The one that a question means, or null when it has to be built first.
Status FindMethod(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found,
                  SharedKeptMethod& method);

// Builds it anew, from the ratings for which the clause holds. Collective.
Status BuildMethod(RequestContext& ccx, const RecommendQuestion& question, const Text& where,
                   const FoundRecommender& found, SharedKeptMethod& built, std::vector<QJTable>& tables);

// Keeps it in the place of one with the same label. Collective.
Status KeepMethod(RequestContext& ccx, const FoundRecommender& found, const SharedKeptMethod& built);

}  // namespace zolt
