// How many digits people need to see.
#pragma once

#include <cmath>

namespace zolt {

// Significant digits of numbers for people: usually few; more would show rounding errors of statistics.
inline constexpr int kFewDigits = 6, kAllDigits = 15;

// Number of significant digits with which a value and others at this distance look different: a few, or as
// many more as show the distance to within a tenth.
inline int DigitsToShow(double value, double distance) {
  constexpr double kPart = 5;  // rounding to a fifth of the distance changes it by a tenth at most
  const double digits =
      std::floor(std::log10(std::abs(value))) + 1 - std::floor(std::log10(distance / kPart));
  return static_cast<int>(std::fmin(std::fmax(digits, kFewDigits), kAllDigits));  // NaN for infinity
}

// The error of a limit that hardly any value of its interval notices.
inline double ToleranceOfLimit(double width) { return width / 200; }

}  // namespace zolt
