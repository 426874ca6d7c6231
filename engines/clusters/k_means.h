// k-means clustering with Lloyd's iterations.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engines/clusters/centres.h"
#include "engines/clusters/cluster_description.h"

namespace zolt {

// The parameters of k-means.
struct KMeansRules {
  // Initial centres: distant rows (k-means++), means of random clusters, means of consecutive rows, or the
  // origin.
  enum Start : std::int32_t { kRows, kByChance, kRuns, kOrigin };

  std::size_t clusters = 2;  // maximum; clusters without rows are removed
  std::int32_t mostIterations = 10;
  double tolerance = 1e-5;  // relative change of the total sum of squares
  std::int32_t start = kRows;
  std::uint64_t seed = 1;
  std::size_t samples = 0;  // per cluster
  // Rows of this process, including those that aren't points. They determine the length of runs.
  std::size_t localRows = 0;
};

// The result of k-means.
struct KMeansClusters {
  Centres choice{0, 0};   // used to assign rows
  Centres centres{0, 0};  // means of these rows
  std::vector<ClusterDescription> clusters{};
  std::int32_t iterations = 0;
};

// `points` is a DenseScan or SparsePoints. Only the coordinator gets samples. Collective.
template <typename Points>
Status FindKMeans(RequestContext& ccx, Points& points, std::size_t dimension, const KMeansRules& rules,
                  KMeansClusters& found);

}  // namespace zolt
