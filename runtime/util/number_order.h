// Further comparisons of numbers besides the exact one of CompareNumbers.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

// Returns -1, 0 or 1. Numbers that differ only by a few rounding errors are equal; missing values come first,
// sorted by kind.
inline constexpr double kFuzziness = 1.110223024625157e-13;
inline int CompareDoubleFuzzy(double a, double b) {
  const bool isClose = std::abs(a - b) < std::max(std::abs(a), std::abs(b)) * kFuzziness;
  return isClose ? 0 : CompareNumbers(a, b);
}

// Stable sort: returns the indices of the values in ascending order.
template <typename Values>
std::vector<std::int32_t> IndexVec(const Values& values) {
  std::vector<std::int32_t> places(values.size());
  std::iota(places.begin(), places.end(), 0);
  std::ranges::stable_sort(places, [&](std::int32_t a, std::int32_t b) {
    return CompareNumbers(static_cast<double>(values[static_cast<std::size_t>(a)]),
                          static_cast<double>(values[static_cast<std::size_t>(b)])) < 0;
  });
  return places;
}

}  // namespace zolt
