// Records of the recommender action in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Kinds of requests, in subAction of the header.
namespace recommender {
inline constexpr std::int32_t tell = 1;
inline constexpr std::int32_t create = 2;
inline constexpr std::int32_t addTable = 4;
inline constexpr std::int32_t build = 6;
inline constexpr std::int32_t dropMethod = 7;
inline constexpr std::int32_t drop = 9;
inline constexpr std::int32_t recommend = 10;
inline constexpr std::int32_t buildAgain = 11;
inline constexpr std::int32_t createAgain = 12;
}  // namespace recommender

enum class MethodKind : std::int32_t { ByLabel, Avg, SlopeOne, Knn, Cluster, Svd, Ensemble, Arm };
// The label of a method if the client specifies none.
constexpr std::string_view UsualLabel(MethodKind kind) {
  constexpr std::string_view kLabels[] = {"", "", "SlopeOne", "KNN", "CLUSTER", "SVD", "EM", "ARM"};
  return kLabels[static_cast<std::size_t>(kind)];
}

// The description of a method has this label, with the value "no", if the method was built by a user who
// can't change the recommender. Only our own client gets it.
inline constexpr std::string_view kUsedByDefault = "Used by default";

// Creates a recommender, or adds a table to it.
struct RecommenderCreate {
  char recName[64];
  char recLabel[128];
  QJChar itemColumnName[36];  // if set in a request that adds a table, the table lists items
  QJChar userColumnName[36];
  QJChar ratingColumnName[36];
  std::int32_t recNameLength;
  std::int32_t recLabelLength;
  std::int32_t creationFlags;
  std::int32_t clientWord;
};
static_assert(sizeof(RecommenderCreate) == 640);
static_assert(offsetof(RecommenderCreate, recNameLength) == 624);

// Followed by four texts: users, an unused one, the label of a method, and labels of several methods.
struct RecommendParms {
  static constexpr std::uint32_t kRowsSeparately = 0x80;
  static constexpr std::uint32_t kGoOn = 0x100;  // continue a fit from the existing method
  static constexpr std::uint32_t kWithoutNegative = 0x200;
  static constexpr std::uint32_t kDetails = 0x400;
  // The weights of an ensemble's members have the sum 1.
  static constexpr std::uint32_t kNormalizedWeights = 0x800;
  static constexpr std::uint32_t kClusterTable = 0x1000;   // publish the table of clusters
  static constexpr std::uint32_t kBasketsByName = 0x2000;  // look up items by name, not in the user's ratings

  static constexpr std::int32_t kSearch = 0, kAlternating = 2;  // values of svdTechnique

  // The rows to cluster: those of a table of items or users, or those of the ratings.
  enum ClusterSide : std::int32_t { kItems = 1, kUsers, kRatingsOfUsers, kRatingsOfItems };

  std::uint32_t recomFlags;
  MethodKind methodKind;
  std::int32_t simMeasure;
  std::int32_t nRecommend;
  std::int32_t numNeighbours;
  std::int32_t reserved1;
  std::int32_t neighbourhoodMode;
  std::int32_t reserved2;
  double simThreshold;
  double reserved3;
  Slot texts[4];
  std::int32_t userListLength;
  std::int32_t nUsers;
  std::int32_t text1Length;
  std::int32_t reserved4;
  std::int32_t methodLabelLength;
  std::int32_t memberLabelCount;
  std::int32_t memberLabelsLength;
  std::int32_t svdTechnique;
  std::int32_t lossKind;
  std::int32_t maxIterations;
  std::int32_t maxFuncEvals;
  std::int32_t factorCount;
  double gconv;
  double fconv;
  double svdLambda;
  double seed;
  char userTableName[128];
  double factorBound;
  double confidenceWeight;
  double holdProportion;
  std::int32_t perUserCount;
  std::int32_t reserved5;
  double likeThreshold;
  ClusterSide clusterSide;
  std::byte rest[444];
};
static_assert(sizeof(RecommendParms) == 776);
static_assert(offsetof(RecommendParms, userListLength) == 80);
static_assert(offsetof(RecommendParms, gconv) == 128);
static_assert(offsetof(RecommendParms, factorBound) == 288);
static_assert(offsetof(RecommendParms, likeThreshold) == 320);

// Follows the record for ARM methods. A missing number or a size of 0 means the default.
struct RecommenderRules {
  QJChar transactionColumn[36];  // empty: the user column
  std::int32_t maxItems;
  std::int32_t reserved1;
  double minConfidence;
  double minSupport;
  std::int32_t batchNodes;
  std::uint32_t flags;  // as in ARMParms
  std::byte reserved2[136];
};
static_assert(sizeof(RecommenderRules) == 312);
static_assert(offsetof(RecommenderRules, minConfidence) == 152);

}  // namespace zolt
#pragma GCC diagnostic pop
