// What is known of a cluster, however it was found.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/samples.h"
#include "host/api/missing.h"

namespace zolt {

struct FoundCluster {
  std::int64_t rows = 0;
  std::vector<double> centre{};
  double sumOfSquares = 0, deviation = 0;  // within it
  std::int32_t nearest = -1;               // other cluster, if there is one
  double nearestDistance = kMissing;
  double largest = kMissing, smallest = kMissing;  // distances
  std::vector<Sample> near{}, far{};               // points, from the nearest or farthest one on
  std::vector<double> representatives{};           // points that stand for it, one after the other

  // On the way to another process. Load takes it off the front.
  void Save(std::vector<std::byte>& bytes) const;
  bool Load(std::span<const std::byte>& bytes);
};

}  // namespace zolt
