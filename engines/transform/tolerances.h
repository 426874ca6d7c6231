// Tolerances of transformations. Generated programs use the same numbers.
#pragma once

#include <cmath>

#include "host/api/missing.h"

namespace zolt {

// For widths, scales and gains, and for arguments of logarithms.
inline constexpr double kNegligible = 2.220446049250313e-12;
inline constexpr double kRoundingOfOne = 2.220446049250313e-16;
// Relative to the larger end of a range: values that are closer are considered equal.
inline constexpr double kRoundingOfEnds = 8.881784197001252e-16;
// Lower bound for expected counts, which are divisors in chi-square statistics.
inline constexpr double kLeastExpected = 1e-6;

inline double SafeLog(double x) { return x >= kNegligible ? std::log(x) : kMissing; }

}  // namespace zolt
