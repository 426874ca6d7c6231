// Building and managing the methods of a recommender.
#pragma once

#include <vector>

#include "actions/recommender/find_recommender.h"

namespace zolt {

// Finds the method that a request specifies. Returns null if it must be built first.
Status FindMethod(RequestContext& ccx, const RecommendQuery& query, const RecommenderHandle& found,
                  SharedStoredMethod& method);
// Returns an error if a method of another kind has this name.
Status CheckIsFree(RequestContext& ccx, const RecommendQuery& query, const RecommenderHandle& found);

// Reports that the recommender has no such method.
Status ReportMissing(RequestContext& ccx, const RecommenderHandle& found, std::string_view label);

// Builds a method from the ratings that match the clause, or clusters the items or users that match it. If
// `built` contains a method, continues from it. Collective.
Status BuildMethod(RequestContext& ccx, const RecommendQuery& query, const Text& where,
                   const RecommenderHandle& found, SharedStoredMethod& built, std::vector<QJTable>& tables);

// The methods that a new one replaces: none, the one with its label, or also the ensembles that contain this
// one.
enum class Replaces { Nothing, Method, Ensembles };
// Adds a method to the recommender. Returns ZOLT_E_RECOM_METHOD_IN_WORK if it would replace one without
// permission, and ZOLT_E_RECOM_METHOD_KIND if a method of another kind has its label. The caller reports
// these. Collective.
Status StoreMethod(RequestContext& ccx, const RecommenderHandle& found, const SharedStoredMethod& built,
                   Replaces replaces);

// Also drops the ensembles that contain it.
void DropMethod(const StoredMethod& old, StoredRecommender::Knowledge& known);

}  // namespace zolt
