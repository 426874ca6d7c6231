// Numeric constants of double precision for all folders here.
#pragma once

#include <algorithm>
#include <cmath>

namespace zolt {

// The relative rounding error of an operation, 2^-53, and its square root, which corresponds to half of the
// digits. Both are slightly larger than the exact values: records and results used by other modules depend on
// this.
inline constexpr double kRounding = 1.110223024625157e-16;
inline constexpr double kRootOfRounding = 1.053671212772351e-08;

inline constexpr double kLargest = 1.7976931348623157e308;
inline constexpr double kLogSqrtTwoPi = 0.9189385332046728;
inline constexpr double kLargestLog = 709.782712893384;  // e to a larger power is infinite

// Scales values of up to this magnitude to about 1. It is a power of two, so no precision is lost.
inline double ScaleFor(double largest) { return std::ldexp(1.0, -std::min(std::ilogb(largest), 1000)); }

}  // namespace zolt
