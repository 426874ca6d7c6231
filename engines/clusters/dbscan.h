// DBSCAN, density-based clustering (Ester, Kriegel, Sander and Xu, KDD 1996): points with many neighbours
// form a cluster together with all their neighbours.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/distributed_points.h"

namespace zolt {

// The parameters of DBSCAN.
struct DensityRules {
  double radius;
  double leastRows;  // minimum number of neighbours, without the point itself, that makes it dense
};

// The clusters found by DBSCAN.
struct DenseClusters {
  static constexpr std::int32_t kNoise = -1;

  // Of owned points and copies; a border point of several clusters belongs to the first one.
  std::vector<std::int32_t> clusters;
  std::size_t count = 0;
};

// `furtherRows` has the number of additional rows that each point represents; it may be empty. A point
// without neighbours is noise however many rows it represents. Clusters are ordered by their smallest dense
// points, so the result depends on the points alone. `tree` contains the points of this process. Collective.
Status FindDenseClusters(const DistributedPoints& distributed, const PointTree& tree,
                         std::span<const double> furtherRows, const DensityRules& rules,
                         DenseClusters& found);

}  // namespace zolt
