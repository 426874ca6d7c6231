#include "numeric/likelihood/logistic.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "host/api/clones.h"

namespace zolt {
namespace {

template <typename... Next>
inline double Polynomial(double x, double sum, Next... next) {
  ((sum = sum * x + next), ...);
  return sum;
}

// Without calls and branches, so that loops with it run on vectors. For x up to 0; below -708 it is that of
// -708.
inline double ExpOf(double x) {
  constexpr double kRound = 0x1.8p52;  // whole numbers stand in the last bits of sums with it
  constexpr double kLog2High = 0x1.62e42feep-1, kLog2Low = 0x1.a39ef35793c76p-33;
  const double bounded = std::max(x, -708.0);
  const double shifted = bounded * 1.4426950408889634 + kRound, whole = shifted - kRound;
  const double r = bounded - whole * kLog2High - whole * kLog2Low;
  const double power = 1 + (r + r * r *
                                    Polynomial(r, 1 / 6227020800.0, 1 / 479001600.0, 1 / 39916800.0,
                                               1 / 3628800.0, 1 / 362880.0, 1 / 40320.0, 1 / 5040.0,
                                               1 / 720.0, 1 / 120.0, 1 / 24.0, 1 / 6.0, 0.5));
  constexpr int kFraction = 52;  // bits
  return std::bit_cast<double>(std::bit_cast<std::uint64_t>(power) +
                               (std::bit_cast<std::uint64_t>(shifted) << kFraction));
}

// Of 1 + x, for x from 0 to 1.
inline double LogOf1(double x) {
  const double s = x / (2 + x), square = s * s;
  const double sum =
      Polynomial(square, 1 / 33.0, 1 / 31.0, 1 / 29.0, 1 / 27.0, 1 / 25.0, 1 / 23.0, 1 / 21.0, 1 / 19.0,
                 1 / 17.0, 1 / 15.0, 1 / 13.0, 1 / 11.0, 1 / 9.0, 1 / 7.0, 1 / 5.0, 1 / 3.0, 1.0);
  return 2 * s * sum;
}

}  // namespace

ZOLT_CLONES void FindLogistic(const double* predictors, const double* events, const double* trials,
                              std::size_t count, double* __restrict values, double* __restrict slopes,
                              double* __restrict curvatures) {
  for (std::size_t i = 0; i < count; ++i) {
    const double eta = predictors[i], odds = ExpOf(-std::abs(eta));
    const double most = 1 / (1 + odds), least = odds * most;  // chances of what is likely and of what isn't
    const double chance = eta > 0 ? most : least;
    const double others = eta > 0 ? trials[i] : 0;
    values[i] = (events[i] - others) * eta - trials[i] * LogOf1(odds);
    slopes[i] = events[i] - trials[i] * chance;
    curvatures[i] = -trials[i] * most * least;
  }
}

}  // namespace zolt
