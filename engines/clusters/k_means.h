// Clusters around centres: each row belongs to the nearest one, and each centre is the mean of its rows. This
// is k-means with the iterations of Lloyd.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engines/clusters/centres.h"
#include "engines/clusters/found_cluster.h"

namespace zolt {

struct KMeansRules {
  // Centres begin as rows far from each other, as the means of clusters by chance or of runs of rows, or at
  // the origin.
  enum Start : std::int32_t { kRows, kByChance, kRuns, kOrigin };

  std::size_t clusters = 2;  // at most: those without rows go
  std::int32_t mostIterations = 10;
  double tolerance = 1e-5;  // of the change in the sum of all squares
  std::int32_t start = kRows;
  std::uint64_t seed = 1;
  std::size_t samples = 0;    // of each cluster
  std::size_t localRows = 0;  // of the process, those without a point, too: they make runs longer
};

struct KMeansClusters {
  Centres choice{0, 0};   // to which rows are nearest in the end
  Centres centres{0, 0};  // the means of these rows
  std::vector<FoundCluster> clusters{};
  std::int32_t iterations = 0;
};

// `points` are a DenseScan or SparsePoints. Samples are where the client is talked to. Collective.
template <typename Points>
Status FindKMeans(RequestContext& ccx, Points& points, std::size_t dimension, const KMeansRules& rules,
                  KMeansClusters& found);

}  // namespace zolt
