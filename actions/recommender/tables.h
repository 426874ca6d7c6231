// What clients get to see of recommenders.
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

// How a fit went on, and why it ended.
std::vector<QJTable> FactorTables(const KeptRecommender& recommender, const FitHistory& history,
                                  const FactorRules& rules, bool hasHeldOut);
QJTable ClusterTable(const KeptRecommender& recommender, std::span<const FoundCluster> clusters);
std::vector<QJTable> EnsembleTables(const KeptRecommender& recommender, const FitHistory& history,
                                    const KeptMethod& method);

// Where recommendations are kept.
QJTable RecommendationDetail(const KeptRecommender& recommender, std::string_view table);

}  // namespace zolt
