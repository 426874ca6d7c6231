// Distance measures between points.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>

namespace zolt {

// The distance measure of a request. The numeric codes are used by clients.
enum class Distance : std::int32_t {
  Euclidean,
  Squared,
  CityBlock,
  Chebyshev,
  Cosine,  // this and the following ones don't depend on positions in space
  Tanimoto,
  Mismatches,  // number of different coordinates
};

// For Distance::Chebyshev: the maximum of the largest difference so far and the next one. NaNs persist, as in
// a sum (infinity minus infinity is a NaN): as integers, their bits exceed those of all numbers.
inline double LargerGap(double most, double difference) {
  const double gap = std::abs(difference);
  return std::bit_cast<double>(std::max(std::bit_cast<std::int64_t>(most), std::bit_cast<std::int64_t>(gap)));
}

double ComputeDist(std::size_t dimension, const double* x, const double* y, Distance kind);

// Vectorized distances between a point and several others, which are stored coordinate by coordinate. The
// results are bit-identical to those of ComputeDist.
struct PointBlock {
  static constexpr std::size_t kPoints = 16;

  static void FindDistances(std::size_t dimension, const double* point, const double* block, Distance kind,
                            double* distances);
};

// The similarity of two points and their distance.
struct Similarity {
  double similarity, distance;
};
Similarity ComputeSimilarity(std::size_t dimension, const double* x, const double* y, Distance kind);

}  // namespace zolt
