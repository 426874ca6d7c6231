// Reproducible pseudo-random numbers for test data, which other programs can compute as well: a hash of row
// and column.
#pragma once

#include <cstdint>

#include "numeric/random/hash.h"

namespace zolt {

inline std::uint64_t RowHash(std::uint64_t row, std::uint64_t column) {
  return smix64((row * 64 + column + 1) * kGoldenRatio);
}
inline double Fraction(std::uint64_t row, std::uint64_t column) {  // in [0, 1)
  return static_cast<double>(RowHash(row, column) >> 11) * 0x1p-53;
}
inline std::uint64_t Pick(std::uint64_t row, std::uint64_t column, std::uint64_t choices) {
  return RowHash(row, column) % choices;
}
// A skewed distribution like those of words and goods: each power of two from 2^low to 2^high is equally
// likely as the upper bound.
inline std::uint64_t Skewed(std::uint64_t row, std::uint64_t column, int low, int high) {
  const std::uint64_t power =
      std::uint64_t{1} << (low + static_cast<int>(Pick(row, column, static_cast<std::uint64_t>(high - low))));
  return power - (std::uint64_t{1} << low) + (RowHash(row, column) >> 16) % power;
}

}  // namespace zolt
