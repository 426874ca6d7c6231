// How many digits people need to see.
#pragma once

#include <cmath>

namespace zolt {

// Significant digits of numbers for people: usually few; more would show rounding errors of statistics.
inline constexpr int kFewDigits = 6, kAllDigits = 15;

// Number of significant digits that show a value to within a tolerance: a few, or as many more as necessary.
inline int DigitsToShow(double value, double tolerance) {
  const double digits = std::floor(std::log10(std::abs(value))) + 1 - std::floor(std::log10(2 * tolerance));
  return static_cast<int>(std::fmin(std::fmax(digits, kFewDigits), kAllDigits));  // NaN for infinity
}

// Errors that hardly any value of an interval, or point of a curve, notices.
inline double ToleranceOfLimit(double width) { return width / 1000; }
inline double ToleranceOfPoint(double step) { return step / 100; }

}  // namespace zolt
