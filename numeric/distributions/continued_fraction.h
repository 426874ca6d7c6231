#pragma once

#include <cmath>

namespace zolt {

// The continued fraction 1 / (1 + c(1) / (1 + c(2) / (1 + ...))); NaN if it doesn't converge.
template <typename Coefficient>
double ContinuedFraction(Coefficient c) {
  // Computes every second convergent with its own recurrence, where a are numerators and b denominators, and
  // rescales them by powers of two.
  double last = c(2);
  double a0 = 1, a1 = 1 + last, b0 = 1, b1 = 1 + c(1) + last, value = a1 / b1;
  for (int n = 3; n < 10000; n += 2) {
    const double odd = c(n), even = c(n + 1);
    const double own = 1 + odd + even, before = last * odd;
    const double a = own * a1 - before * a0, b = own * b1 - before * b0;
    a0 = a1, a1 = a, b0 = b1, b1 = b, last = even;
    const double next = a / b;
    if (std::fabs(next - value) <= 4e-16 * std::fabs(next)) return next;
    value = next;
    if (std::fabs(b) > 0x1p400 || std::fabs(b) < 0x1p-400) {
      const double scale = std::ldexp(1, -std::ilogb(b));
      a0 *= scale, a1 *= scale, b0 *= scale, b1 *= scale;
    }
  }
  return std::nan("");
}

}  // namespace zolt
