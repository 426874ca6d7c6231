// Result tables of recommender requests.
#pragma once

#include <span>
#include <vector>

#include "actions/recommender/kept.h"
#include "engines/clusters/found_cluster.h"
#include "host/api/results.h"

namespace zolt {

QJTable RecommenderInfo(std::span<const SharedRecommender> all);
QJTable RecommenderDetail(const KeptRecommender& recommender);
QJTable ModelList(const KeptRecommender& recommender);
QJTable ModelDetail(const KeptRecommender& recommender, const KeptMethod& method);

// Progress of a fit, and the reason why it ended.
std::vector<QJTable> FactorTables(const KeptRecommender& recommender, const FitHistory& history,
                                  const FactorRules& rules, bool hasHeldOut);
QJTable ClusterTable(const KeptRecommender& recommender, std::span<const FoundCluster> clusters);
std::vector<QJTable> EnsembleTables(const KeptRecommender& recommender, const FitHistory& history,
                                    const KeptMethod& method);

// The name of the table with recommendations.
QJTable RecommendationDetail(const KeptRecommender& recommender, std::string_view table);

}  // namespace zolt
