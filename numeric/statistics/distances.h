// How far points are from each other.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>

namespace zolt {

// By the numbers that clients know them by.
enum class Distance : std::int32_t {
  Euclidean,
  Squared,
  CityBlock,
  Chebyshev,
  Cosine,  // from here on it has nothing to do with where points lie
  Tanimoto,
  Mismatches,  // coordinates that differ
};

// The larger one of the largest distance so far and that of two coordinates, for Distance::Chebyshev. What is
// no number stays, as in a sum, for infinity is no distance from itself: its bits are above those of all
// others.
inline double LargerGap(double most, double difference) {
  const double gap = std::abs(difference);
  return std::bit_cast<double>(std::max(std::bit_cast<std::int64_t>(most), std::bit_cast<std::int64_t>(gap)));
}

double ComputeDist(std::size_t dimension, const double* x, const double* y, Distance kind);

// Points side by side, coordinate by coordinate, whose distances from another one are found together. They
// are those that ComputeDist finds, to the last bit.
struct PointBlock {
  static constexpr std::size_t kPoints = 16;

  static void FindDistances(std::size_t dimension, const double* point, const double* block, Distance kind,
                            double* distances);
};

// How much points are alike, and their distance.
struct Similarity {
  double similarity, distance;
};
Similarity ComputeSimilarity(std::size_t dimension, const double* x, const double* y, Distance kind);

}  // namespace zolt
