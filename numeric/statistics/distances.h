// How far points are from each other.
#pragma once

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
