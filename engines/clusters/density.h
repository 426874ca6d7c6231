// Clusters of any form: points that are near to many others belong together with all that are near to them.
// This is DBSCAN (Ester, Kriegel, Sander and Xu, KDD 1996).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/point_tree.h"
#include "scan/team.h"

namespace zolt {

struct DensityRules {
  double radius;
  double leastRows;  // near a point, without its own, that make it dense
};

struct DenseClusters {
  static constexpr std::int32_t kNoise = -1;

  std::vector<std::int32_t> clusters;  // of the points; a point between several clusters has the first one
  std::size_t count = 0;
};

// A point may stand for further rows beside its own; one without neighbours is noise, whatever it stands for.
// Clusters are in the order of their smallest dense points, so that all depends on the points alone. All of a
// team have the tree and get what is found.
Status FindDenseClusters(const Team& team, const PointTree& tree, std::span<const double> furtherRows,
                         const DensityRules& rules, DenseClusters& found);

}  // namespace zolt
