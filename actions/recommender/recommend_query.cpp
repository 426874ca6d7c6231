#include "actions/recommender/recommend_query.h"

namespace zolt {

std::string RecommendQuery::LabelOf(MethodKind kind) const {
  return label.empty() ? std::string(UsualLabel(kind)) : label;
}

HoldOutRules RecommendQuery::HoldOut() const {
  return {holdProportion, perUserCount == 0 ? 1 : perUserCount, likeThreshold, seed, MissingPredictions()};
}

NeighbourRules RecommendQuery::Neighbours() const {
  NeighbourRules rules{.withoutNegative = Has(kWithoutNegative), .forOtherClients = isOfOtherClient};
  if (simMeasure != 0) rules.measure = simMeasure;
  rules.byThreshold = neighbourhoodMode == 2 || (neighbourhoodMode != 1 && simThreshold > 0);
  if (rules.byThreshold) rules.threshold = IsMissing(simThreshold) ? 0.5 : simThreshold;
  if (neighbourhoodMode == 1) rules.most = numNeighbours;
  return rules;
}

void RecommendQuery::CopyNeighbourRules(const RecommendQuery& first) {
  recomFlags = (recomFlags & ~kWithoutNegative) | (first.recomFlags & kWithoutNegative);
  simMeasure = first.simMeasure;
  neighbourhoodMode = first.neighbourhoodMode;
  numNeighbours = first.numNeighbours;
  simThreshold = first.simThreshold;
}

FactorRules RecommendQuery::Factors() const {
  const auto orNone = [](double value) { return value > 0 ? value : 0; };  // also for a missing value
  const int iterations = std::max(maxIterations, 1);
  FactorRules rules{.isAlternating = svdTechnique == kAlternating,
                    .factors = std::max(factorCount, 1),
                    .penalty = std::max(svdLambda, 0.0),  // a missing value stays missing
                    .iterations = iterations,
                    .evaluations = std::max(iterations, maxFuncEvals),
                    .tolerance = orNone(fconv),
                    .slope = orNone(gconv),
                    .seed = IsMissing(seed) ? 0 : seed};
  if (rules.isAlternating) return rules;
  rules.loss = std::max(lossKind, 0);
  if (rules.loss != rules.kDivergence) rules.liked = factorBound;
  if (!IsMissing(confidenceWeight)) rules.confidence = confidenceWeight;
  return rules;
}

void RecommendQuery::Log(ParameterList& list) const {
  list.Item("recomFlags=", recomFlags);
  list.Item("methodKind=", static_cast<std::int32_t>(methodKind));
  list.Item("methodLabel=", label);
  list.Item("memberLabels=", labels);
  list.Item("nRecommend=", nRecommend);
  list.Item("nUsers=", nUsers);
  list.Item("userTableName=", FieldText(userTableName));
  list.Item("simMeasure=", simMeasure);
  list.Item("neighbourhoodMode=", neighbourhoodMode);
  list.Item("numNeighbours=", numNeighbours);
  list.Item("simThreshold=", simThreshold);
  list.Item("svdTechnique=", svdTechnique);
  list.Item("lossKind=", lossKind);
  list.Item("factorCount=", factorCount);
  list.Item("svdLambda=", svdLambda);
  list.Item("factorBound=", factorBound);
  list.Item("confidenceWeight=", confidenceWeight);
  list.Item("maxIterations=", maxIterations);
  list.Item("maxFuncEvals=", maxFuncEvals);
  list.Item("fconv=", fconv);
  list.Item("gconv=", gconv);
  list.Item("seed=", seed);
  list.Item("holdProportion=", holdProportion);
  list.Item("perUserCount=", perUserCount);
  list.Item("likeThreshold=", likeThreshold);
  list.Item("clusterSide=", static_cast<std::int32_t>(clusterSide));
}

}  // namespace zolt
