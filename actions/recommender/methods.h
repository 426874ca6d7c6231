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

// What a method takes the place of: of nothing, of the one with its label, or also of ensembles that have
// that one as a member.
enum class Replaces { Nothing, Method, Ensembles };
// Adds it to the recommender. Fails with ZOLT_E_RECOM_METHOD_IN_WORK when it would replace what it may not,
// with ZOLT_E_RECOM_METHOD_KIND when another kind of method has its label. The caller reports that.
// Collective.
Status KeepMethod(RequestContext& ccx, const FoundRecommender& found, const SharedKeptMethod& built,
                  Replaces replaces);

// With all that are made of it.
void DropMethod(const KeptMethod& old, KeptRecommender::Knowledge& known);

}  // namespace zolt
