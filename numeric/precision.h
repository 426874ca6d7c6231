// What the precision and the range of a double set to the routines of all folders here.
#pragma once

#include <algorithm>
#include <cmath>

namespace zolt {

// The largest relative error of one operation, 2^-53, and its root, to which half of the digits agree. Both
// are some units in the last place larger than that: records and results that other modules know depend on
// it.
inline constexpr double kRounding = 1.110223024625157e-16;
inline constexpr double kRootOfRounding = 1.053671212772351e-08;

inline constexpr double kLargest = 1.7976931348623157e308;
inline constexpr double kLogSqrtTwoPi = 0.9189385332046728;
inline constexpr double kLargestLog = 709.782712893384;  // e to a larger power is infinite

// What brings values up to this one near 1. As a power of two it costs them no digit.
inline double ScaleFor(double largest) { return std::ldexp(1.0, -std::min(std::ilogb(largest), 1000)); }

}  // namespace zolt
