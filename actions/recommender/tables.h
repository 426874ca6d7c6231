// What clients get to see of recommenders.
#pragma once

#include <span>
#include <vector>

#include "actions/recommender/kept.h"
#include "host/api/results.h"

namespace zolt {

QJTable RecommenderInfo(std::span<const SharedRecommender> all);
QJTable RecommenderDetail(const KeptRecommender& recommender);
QJTable ModelList(const KeptRecommender& recommender);
QJTable ModelDetail(const KeptRecommender& recommender, const KeptMethod& method);

// How a fit went on, and why it ended.
std::vector<QJTable> FitTables(const KeptRecommender& recommender, const FactorHistory& history,
                               const FactorRules& rules);

// Where recommendations are kept.
QJTable RecommendationDetail(const KeptRecommender& recommender, std::string_view table);

}  // namespace zolt
