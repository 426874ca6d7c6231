// Result tables of recommender requests.
#pragma once

#include <span>
#include <vector>

#include "actions/recommender/stored_recommender.h"
#include "engines/clusters/cluster_description.h"
#include "host/api/results.h"

namespace zolt {

QJTable RecommenderInfo(std::span<const SharedRecommender> all);
QJTable RecommenderDetail(const StoredRecommender& recommender, bool isForOtherClient);
QJTable ModelList(const StoredRecommender& recommender);
QJTable ModelDetail(const StoredRecommender& recommender, const StoredMethod& method);
// Adds to ModelDetail that the method was built by a user who can't change the recommender.
void MarkAsForeign(const StoredRecommender& recommender, QJTable& detail);

// Progress of a fit, and the reason why it ended.
std::vector<QJTable> FactorTables(const StoredRecommender& recommender, const FitHistory& history,
                                  const FactorRules& rules, bool hasHeldOut);
QJTable ClusterTable(const StoredRecommender& recommender, std::span<const ClusterDescription> clusters);
std::vector<QJTable> EnsembleTables(const StoredRecommender& recommender, const FitHistory& history,
                                    const StoredMethod& method);

// The name of the table with recommendations.
QJTable RecommendationDetail(const StoredRecommender& recommender, std::string_view table);

}  // namespace zolt
