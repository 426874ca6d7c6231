// How large clusters of points are, and how far from each other.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/point_tree.h"
#include "scan/team.h"

namespace zolt {

// Distances between points. Missing where there are no two such points.
struct ClusterExtent {
  double largest, smallest;  // within the cluster
  double toOther;
  std::int32_t other;  // the nearest cluster, or -1
};

// Points with negative clusters don't count. All of a team have the tree and get what is found.
Status MeasureClusters(const Team& team, const PointTree& tree, std::span<const std::int32_t> clusters,
                       std::size_t count, std::vector<ClusterExtent>& extents);

}  // namespace zolt
