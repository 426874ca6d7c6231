/*
 * Passes points on to the module's distance functions and returns their two results in a plain
 * struct.
 */
#include "exports/clusters.h"

#include <algorithm>

#include "numeric/statistics/distances.h"

double ComputeDistForCluster(std::int32_t dimension, const double* x, const double* y, std::int32_t kind) {
  // A negative dimension counts as 0; converted directly to std::size_t it would become a huge
  // number of coordinates.
  return zolt::ComputeDist(static_cast<std::size_t>(std::max(dimension, 0)), x, y,
                           static_cast<zolt::Distance>(kind));
}

ClusterSimilarity ComputeSimForCluster(std::int32_t dimension, const double* x, const double* y,
                                       std::int32_t kind) {
  const auto [similarity, distance] = zolt::ComputeSimilarity(
      static_cast<std::size_t>(std::max(dimension, 0)), x, y, static_cast<zolt::Distance>(kind));
  return {similarity, distance};
}
