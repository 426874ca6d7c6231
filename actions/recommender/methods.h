// The methods of a recommender, which all processes build together.
#pragma once

#include <vector>

#include "actions/recommender/find_recommender.h"

namespace zolt {

// The one that a question means, or null when it has to be built first.
Status FindMethod(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found,
                  SharedKeptMethod& method);
// Fails when a method of another kind has the name that this one would get.
Status CheckIsFree(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found);

// No recommender has a method that is meant.
Status ReportMissing(RequestContext& ccx, const FoundRecommender& found, std::string_view label);

// Builds it anew, from the ratings for which the clause holds. A method that is given is one to go on from.
// Collective.
Status BuildMethod(RequestContext& ccx, const RecommendQuestion& question, const Text& where,
                   const FoundRecommender& found, SharedKeptMethod& built, std::vector<QJTable>& tables);

// What stays of a method that has the same label by now.
enum class Stays { Method, Ensembles, Nothing };
// Keeps it, unless the other one stays. Fails when that is of another kind. Collective.
Status KeepMethod(RequestContext& ccx, const FoundRecommender& found, const SharedKeptMethod& built,
                  Stays ofOther);

// With all that are made of it.
void DropMethod(const KeptMethod& old, KeptRecommender::Knowledge& known);

}  // namespace zolt
