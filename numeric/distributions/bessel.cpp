/*
 * Computes the modified Bessel function, its scaled form or its logarithm. The work is done on
 * ln(e^-x I_nu(x)), which stays moderate where the function itself would overflow; x and nu decide
 * which expansion supplies it. The entry point then adds x and takes the exponential as the mode
 * requires.
 */
#include "numeric/distributions/bessel.h"

#include <array>
#include <cmath>
#include <limits>
#include <numbers>

#include "numeric/distributions/gamma_function.h"
#include "numeric/distributions/tails.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kLogTwoPi = 1.8378770664093453;

// ln(e^-x I_nu(x)), without cancellation of large numbers, by three methods.

// Power series. All terms are positive; suitable if few terms are needed.
double PowerSeries(double x, double nu) {
  const double square = 0.25 * x * x;
  double term = 1, sum = 1;
  // For x = 2 and nu = 0 the terms are 1, 1, 1/4, 1/36 and so on, with the sum 2.2796.
  for (int k = 1; term > 1e-17 * sum; ++k) sum += term *= square / (k * (k + nu));
  return nu * (std::log(x) - std::numbers::ln2) - zlgamma(nu + 1) + std::log(sum) - x;
}

// Asymptotic series in 1/x, whose terms can grow again, hence the limit on k. For nu = 0.5 the
// first factor is 0 and the sum stays 1.
double LargeArgument(double x, double nu) {
  const double q = 4 * nu * nu;
  double term = 1, sum = 1;
  for (int k = 1; k < 50 && std::fabs(term) > 1e-17 * sum; ++k) {
    const double odd = 2 * k - 1;
    sum += term *= (odd * odd - q) / (8 * x * k);
  }
  return std::log(sum) - 0.5 * (kLogTwoPi + std::log(x));
}

constexpr int kDebye = 12;

// Debye's polynomials u_k(t) = t^k (c[k][0] + c[k][1] t^2 + ...), by their recurrence.
constexpr auto kDebyeCoefficients = [] {
  std::array<std::array<double, kDebye>, kDebye> c{};
  c[0][0] = 1;
  for (int k = 0; k + 1 < kDebye; ++k) {
    for (int j = 0; j <= k; ++j) {
      // The exponent of t in this term. The first step gives c[1][0] = 1/8 and c[1][1] = -5/24.
      const double m = k + 2 * j;
      c[k + 1][j] += c[k][j] * (m / 2 + 1 / (8 * (m + 1)));
      c[k + 1][j + 1] -= c[k][j] * (m / 2 + 5 / (8 * (m + 3)));
    }
  }
  return c;
}();

// Debye's expansion for large orders, uniform in x.
double LargeOrder(double x, double nu) {
  const double root = std::hypot(x, nu), t = nu / root;
  double sum = 0;
  for (int k = kDebye - 1; k >= 0; --k) {
    double u = 0;
    for (int j = k; j >= 0; --j) u = u * t * t + kDebyeCoefficients[k][j];
    // The factor t^k was left out of u. Since t / nu = 1 / root, dividing by root covers it and
    // the power of nu together.
    sum = sum / root + u;
  }
  // nu * nu / (root + x) equals root - x, but doesn't cancel when x is much larger than nu.
  return std::log(sum) + nu * (nu / (root + x) + std::log(x / (nu + root))) -
         0.5 * (kLogTwoPi + std::log(root));
}

double LogScaledBessel(double x, double nu) {
  // Must come first, because the expansions take the logarithm of x.
  if (x == 0) return nu == 0 ? 0 : kLogOfZero;
  if (x >= 17 && nu < 1.348 * std::sqrt(x)) return LargeArgument(x, nu);
  return nu > 35 ? LargeOrder(x, nu) : PowerSeries(x, nu);
}

}  // namespace
}  // namespace zolt

using namespace zolt;

std::int32_t zibess(BesselRecord* record) {
  BesselRecord& r = *record;
  r.failed = 1;
  r.value = std::numeric_limits<double>::lowest();
  // Written as a negation so that NaN is rejected too.
  if (!(r.x >= 0 && r.nu >= 0 && std::isfinite(r.x + r.nu))) return 1;
  r.value = LogScaledBessel(r.x, r.nu);
  if (r.mode != 1) r.value += r.x;
  const bool fits = r.value < kLargestLog;
  if (r.mode != 2 && fits) r.value = std::exp(r.value);
  r.failed = r.mode != 2 && !fits;
  return r.failed;
}
