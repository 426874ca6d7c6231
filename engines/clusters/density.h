// Clusters of any form: points that are near to many others belong together with all that are near to them.
// This is DBSCAN (Ester, Kriegel, Sander and Xu, KDD 1996).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/dealt_points.h"

namespace zolt {

struct DensityRules {
  double radius;
  double leastRows;  // near a point, without its own, that make it dense
};

struct DenseClusters {
  static constexpr std::int32_t kNoise = -1;

  std::vector<std::int32_t> clusters;  // of own points and copies; one between several has the first one
  std::size_t count = 0;
};

// A point may stand for further rows beside its own, or none does; one without neighbours is noise, whatever
// it stands for. Clusters are in the order of their smallest dense points, so that all depends on the points
// alone. The tree has those of this process. Collective.
Status FindDenseClusters(const DealtPoints& dealt, const PointTree& tree, std::span<const double> furtherRows,
                         const DensityRules& rules, DenseClusters& found);

}  // namespace zolt
