// The description of a cluster, whichever method found it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/samples.h"
#include "host/api/missing.h"

namespace zolt {

struct ClusterDescription {
  std::int64_t rows = 0;
  std::vector<double> centre{};
  double sumOfSquares = 0, deviation = 0;  // within the cluster
  std::int32_t nearest = -1;               // nearest other cluster, or -1
  double nearestDistance = kMissing;
  double largest = kMissing, smallest = kMissing;  // distances within the cluster
  std::vector<Sample> near{}, far{};               // sample points, in order of distance
  std::vector<double> representatives{};  // coordinates of representative points, one point after the other

  // Serialization between processes. Load removes the bytes that it reads.
  void Save(std::vector<std::byte>& bytes) const;
  bool Load(std::span<const std::byte>& bytes);
};

}  // namespace zolt
