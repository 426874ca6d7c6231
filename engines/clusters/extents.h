// Diameters of clusters and distances between them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/distributed_points.h"

namespace zolt {

// The extreme distances between the points of a cluster and to other clusters; missing if there are no two
// such points.
struct ClusterExtent {
  double largest, smallest;  // within the cluster
  double toOther;
  std::int32_t other;  // nearest cluster, or -1
};

// Points with negative clusters are ignored.
Status MeasureClusters(ThreadPool& pool, const PointTree& tree, std::span<const std::int32_t> clusters,
                       std::size_t count, std::vector<ClusterExtent>& extents);
// `tree` and `clusters` contain the owned points of this process and its copies. The two nearest points of
// each cluster must be within the radius of the copies. All processes get the result. Collective.
Status MeasureClusters(const DistributedPoints& distributed, const PointTree& tree,
                       std::span<const std::int32_t> clusters, std::size_t count,
                       std::vector<ClusterExtent>& extents);

}  // namespace zolt
