// How large clusters of points are, and how far from each other.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/dealt_points.h"

namespace zolt {

// Distances between points. Missing where there are no two such points.
struct ClusterExtent {
  double largest, smallest;  // within the cluster
  double toOther;
  std::int32_t other;  // the nearest cluster, or -1
};

// Points with negative clusters don't count.
Status MeasureClusters(WorkerPool& pool, const PointTree& tree, std::span<const std::int32_t> clusters,
                       std::size_t count, std::vector<ClusterExtent>& extents);
// The tree and `clusters` have the own points of this process and its copies. Of each cluster the two nearest
// points must be within the radius of the copies. All get what is found. Collective.
Status MeasureClusters(const DealtPoints& dealt, const PointTree& tree,
                       std::span<const std::int32_t> clusters, std::size_t count,
                       std::vector<ClusterExtent>& extents);

}  // namespace zolt
