/*
 * Wraps the library's logarithm, exponential and power functions, handling the cases where a plain
 * formula would overflow or fail.
 */
#include "numeric/distributions/elementary.h"

#include <cmath>

#include "host/api/missing.h"

double zln1px(double x) { return std::log1p(x); }

double zexpm1(double x) { return std::expm1(x); }

double zlnSumOfExp(double a, double b) {
  if (a == b) return a + std::log(2);  // also for equal infinities
  // Taking out the larger exponent keeps exp at or below 1: for 1000 and 999 this is 1000 + ln(1 +
  // e^-1) = 1000.313.
  return a > b ? a + std::log1p(std::exp(b - a)) : b + std::log1p(std::exp(a - b));
}

double zpower(std::int32_t* status, double x, double y) {
  const bool whole = std::fabs(y) < 0x1p53 && y == std::trunc(y);
  const double power = std::pow(x, y);
  *status = 0;
  if (x == 0 && !(y > 0)) {
    *status = 3;
  } else if (x < 0 && !whole) {
    *status = 2;
  } else if (std::isinf(power)) {
    *status = 1;
  }
  return *status == 0 ? power : zolt::kMissing;
}
