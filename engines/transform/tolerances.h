// What counts as nothing for transformations. The programs that repeat them have the same numbers.
#pragma once

#include <cmath>

#include "host/api/missing.h"

namespace zolt {

// Widths, scales and gains, and also what is too small for a logarithm.
inline constexpr double kNegligible = 2.220446049250313e-12;
inline constexpr double kRoundingOfOne = 2.220446049250313e-16;
// Of the ends of a range, times the larger one: values that differ by less are one value.
inline constexpr double kRoundingOfEnds = 8.881784197001252e-16;
// Rows of a class in a bin, where a sum of squares is divided by them.
inline constexpr double kLeastExpected = 1e-6;

inline double SafeLog(double x) { return x >= kNegligible ? std::log(x) : kMissing; }

}  // namespace zolt
