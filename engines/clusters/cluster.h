// What is known of a cluster, however it was found.
#pragma once

#include <cstdint>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

struct FoundCluster {
  std::int64_t rows = 0;
  std::vector<double> centre;
  double sumOfSquares = 0, deviation = 0;  // within the cluster
  std::int32_t nearest = -1;               // other cluster, if there is one
  double nearestDistance = kMissing;
  double largest = kMissing, smallest = kMissing;  // distances
};

}  // namespace zolt
