// Random draws for points that depend only on their coordinates and a seed, and not on the process or
// position where a point is stored.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "numeric/random/hash.h"

namespace zolt {

class RandomDraws {
 public:
  RandomDraws(std::size_t itsDimension, std::uint64_t itsSeed) : dimension(itsDimension), seed(itsSeed) {}

  // Returns a number from 0 to 1. Coordinates are `stride` numbers apart.
  double Draw(const double* point, std::size_t stride = 1) const {
    std::uint64_t hash = fmix64(seed + 1);
    for (std::size_t i = 0; i < dimension; ++i) Add(point[i * stride], hash);
    return DrawOf(hash);
  }
  // For a sparse point, given by its nonzero coordinates and their columns.
  double Draw(std::span<const std::uint32_t> columns, std::span<const double> values) const {
    std::uint64_t hash = fmix64(seed + 1);
    for (std::size_t i = 0; i < values.size(); ++i) Add(columns[i], hash), Add(values[i], hash);
    return DrawOf(hash);
  }
  std::size_t Dimension() const { return dimension; }

 private:
  static void Add(double value, std::uint64_t& hash) {
    hash = fmix64(std::rotl(hash, 5) + std::bit_cast<std::uint64_t>(value + 0.0));  // + 0.0 turns -0 into 0
  }
  static double DrawOf(std::uint64_t hash) { return static_cast<double>(hash >> 11) * 0x1p-53; }

  const std::size_t dimension;
  const std::uint64_t seed;
};

}  // namespace zolt
