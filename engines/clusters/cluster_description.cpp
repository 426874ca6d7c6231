#include "engines/clusters/cluster_description.h"

namespace zolt {

void ClusterDescription::Save(std::vector<std::byte>& bytes) const {
  Append(bytes, std::array{sumOfSquares, deviation, nearestDistance, largest, smallest});
  Append(bytes, rows);
  Append(bytes, centre);
  Append(bytes, representatives);
  zolt::Save(near, bytes);
  zolt::Save(far, bytes);
}

bool ClusterDescription::Load(std::span<const std::byte>& bytes) {
  std::array<double, 5> numbers;
  const bool isWhole = TakeValue(bytes, numbers) && TakeValue(bytes, rows) && TakeValue(bytes, centre) &&
                       TakeValue(bytes, representatives) && LoadSamples(bytes, near) &&
                       LoadSamples(bytes, far);
  if (!isWhole) return false;
  sumOfSquares = numbers[0], deviation = numbers[1], nearestDistance = numbers[2];
  largest = numbers[3], smallest = numbers[4];
  return true;
}

}  // namespace zolt
