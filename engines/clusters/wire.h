// Records of the clustering action as they are sent over the network.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

struct ClusterParms {
  enum Method : std::int32_t { kMeans, kGroups, kDensity };
  enum Flag : std::uint32_t {
    kMembers = 0x4,       // returns a table of members
    kDocuments = 0x8,     // texts are documents; a ClusterTerms record follows
    kCopyColumns = 0x10,  // copies the clustered columns into the table of members
    kCentroids = 0x20,    // adds the centres and the distances from them to that table
    kScoreCode = 0x40,    // options follow
  };

  // `distance` is a Distance, `initType` a KMeansRules::Start.
  Slot varNames;
  std::int32_t reserved1;
  std::int32_t varNamesLength;  // characters, like the other lengths; 0: all columns
  Slot formatNames;
  std::int32_t formatNamesLength;
  std::int32_t method;
  std::int32_t distance;
  std::int32_t initType;
  Slot displayVarNames;
  std::int32_t displayVarCount;
  std::int32_t displayVarNamesLength;
  Slot freqVarNames;
  std::int32_t freqVarCount;
  std::int32_t freqVarNamesLength;
  std::int32_t maxIterations;
  std::int32_t numClusters;
  std::int32_t numSamples;
  std::uint32_t clusterFlag;
  double convergence;
  double seed;
  std::int32_t effectiveClusters;
  std::int32_t reserved2;
  Slot clusterRecords;
  std::int32_t groupRepresentatives;
  std::int32_t groupMinPoints;
  std::int32_t groupMaxPoints;
  std::int32_t reserved3;
  double groupResolutionLevel;
  double groupMaxDistance;
  double groupAlpha;
  std::int32_t clusterMinPoints;
  std::int32_t reserved4;
  double clusterEps;
  Slot tempTableVarNames;
  std::int32_t tempTableVarCount;
  std::int32_t tempTableVarNamesLength;
};
static_assert(sizeof(ClusterParms) == 192);
static_assert(offsetof(ClusterParms, displayVarNames) == 40);
static_assert(offsetof(ClusterParms, convergence) == 88);
static_assert(offsetof(ClusterParms, groupRepresentatives) == 120);
static_assert(offsetof(ClusterParms, clusterEps) == 168);

// Terms that are counted in documents. The terms follow, then the delimiters of words: bytes, each text
// terminated by a NUL.
struct ClusterTerms {
  enum Flag : std::uint32_t {
    kFrequenciesAlone = 0x1,
    kUnitLength = 0x2,
    kIgnoreCase = 0x4,
    kCopyWeights = 0x8,      // into the table of members
    kTermTable = 0x10,       // the additional table of the request contains terms
    kDelimiterTable = 0x20,  // the additional table contains delimiters
  };

  std::uint32_t flags;
  std::int32_t termCount;
  std::int32_t termsLength;
  std::int32_t reserved;
  Slot terms;
  std::int32_t delimiterCount;
  std::int32_t delimitersLength;
  Slot delimiters;
};
static_assert(sizeof(ClusterTerms) == 40);

// A cluster. Its lists follow, each as long as the record says.
struct ClusterSummary {
  std::int32_t clusterCount;
  std::int32_t dimension;
  std::int32_t sampleRoom;
  std::int32_t samples;
  std::int32_t index;
  std::int32_t iterations;
  std::int32_t nearestCluster;  // -1: there is no other
  std::int32_t reserved1;
  std::int64_t frequency;
  std::int64_t totalRows;
  double deviation;  // within the cluster, like the next one
  double sumOfSquares;
  double nearestDistance;
  double largestDistance;
  double smallestDistance;
  Slot centroid, nearestDistances, nearestPoints, farthestDistances, farthestPoints;
  std::int32_t displayVarCount;
  std::int32_t reserved2;
  Slot displayVars;
  std::int32_t freqVarCount;
  std::int32_t levelCount;  // of all these variables
  Slot freqVarLists[8];
  std::int32_t mostRepresentatives;
  std::int32_t representatives;
  std::int64_t representativesOfAll;
  std::int64_t groupsOfAll;
  Slot representativePoints;
  std::int32_t hasMembers;  // the name of their table follows the lists
  std::int32_t reserved3;
  Slot memberTable;
  std::int32_t memberTableLength;
  std::int32_t reserved4;
};
static_assert(sizeof(ClusterSummary) == 272);
static_assert(offsetof(ClusterSummary, frequency) == 32);
static_assert(offsetof(ClusterSummary, centroid) == 88);
static_assert(offsetof(ClusterSummary, freqVarCount) == 144);
static_assert(offsetof(ClusterSummary, mostRepresentatives) == 216);
static_assert(offsetof(ClusterSummary, hasMembers) == 248);

}  // namespace zolt
#pragma GCC diagnostic pop
