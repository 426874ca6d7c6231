#include "numeric/distributions/tails.h"

#include <algorithm>
#include <numbers>

#include "numeric/distributions/continued_fraction.h"
#include "numeric/distributions/gamma_function.h"
#include "numeric/distributions/large_shape.h"
#include "numeric/distributions/normal.h"
#include "numeric/distributions/polynomial.h"

namespace zolt {
namespace {

constexpr double kStirling = 10;     // minimum argument for Stirling's formula
constexpr double kLargeShape = 100;  // minimum shape for which the normal approximation is fastest

constexpr double kHalfInversePi = 0.5 * std::numbers::inv_pi;

// s ln(s / x) + x - s, where `difference` is x - s, possibly more precise than x.
double Deviance(double s, double x, double difference) {
  const double u = difference / s;
  if (std::fabs(u) > 0.2) return s * std::log(s / x) + difference;
  const double r = u / (2 + u), square = r * r;  // ln(1 + u) = 2 artanh(r)
  return difference * r -
         2 * s * r * square *
             Polynomial(square, 1 / 3., 1 / 5., 1 / 7., 1 / 9., 1 / 11., 1 / 13., 1 / 15., 1 / 17.);
}

double BetaDeviance(double x, double y, double a, double b) {
  const double sum = a + b, above = b * x - a * y;  // x minus the mean, times the sum
  return Deviance(a, sum * x, above) + Deviance(b, sum * y, -above);
}

// ln x, where x + y = 1.
double LogOfFraction(double x, double y) { return x < 0.5 ? std::log(x) : std::log1p(-y); }

// Sums up a series: the first term is `first`, and each further one is the previous term times next(n) for n
// = 0, 1, ...
template <typename Next>
double Series(double first, Next next) {
  double term = first, sum = first;
  for (int n = 0; term > 1e-17 * sum; ++n) sum += term *= next(n);
  return sum;
}

// The upper tail divided by the slope, for shapes that are a few steps of 1 above 1/2 or 1.
double WholeOrHalfShapeRatio(double x, double shape) {
  const double r = 1 / x;
  double s = 1, ratio = r;
  if (shape != std::trunc(shape)) {
    s = 0.5;
    zmillsr(std::sqrt(2 * x), &ratio);
    ratio *= std::sqrt(2 * r);
  }
  for (; s < shape; ++s) ratio = (1 + s * ratio) * r;
  return ratio;
}

}  // namespace

double LogGammaSlope(double x, double shape) {
  if (std::isinf(x)) return -x;
  if (shape < kStirling) return shape * std::log(x) - x - zlgamma(shape);
  return 0.5 * std::log(shape * kHalfInversePi) - Deviance(shape, x, x - shape) - zlgbern(shape);
}

double LogBetaSlope(double x, double y, double a, double b) {
  if (std::min(a, b) < kStirling) return a * LogOfFraction(x, y) + b * LogOfFraction(y, x) - zlbeta(a, b);
  const double sum = a + b;
  return 0.5 * std::log(a / sum * b * kHalfInversePi) - BetaDeviance(x, y, a, b) - zlgbern(a) - zlgbern(b) +
         zlgbern(sum);
}

Tails GammaTails(double x, double shape) {
  Tails tails;
  tails.logSlope = LogGammaSlope(x, shape);
  tails.lower = x <= shape || x <= 1;  // up to 1 the continued fraction converges slowly
  if (shape >= kLargeShape && std::fabs(x - shape) < 0.3 * shape) {
    const double zeta = std::sqrt(2 * Deviance(shape, x, x - shape) / shape);
    tails.ratio = LargeShapeRatio(shape, 0, tails.lower ? -zeta : zeta);
  } else if (tails.lower) {
    tails.ratio = Series(1 / shape, [=](int n) { return x / (shape + 1 + n); });
  } else if (shape < 10 && 2 * shape == std::trunc(2 * shape)) {
    tails.ratio = WholeOrHalfShapeRatio(x, shape);
  } else {
    const double r = 1 / x;
    const auto coefficient = [=](int n) {
      const int m = (n + 1) / 2;
      return n % 2 == 0 ? m * r : (m - shape) * r;
    };
    tails.ratio = r * ContinuedFraction(coefficient);
  }
  return tails;
}

Tails BetaTails(double x, double y, double a, double b) {
  const double sum = a + b, below = a * y - b * x;  // the mean minus x, times the sum
  // Near either end a series with few terms suffices, regardless of which tail is smaller there.
  const bool small = x < 0.5 && sum * x < 1 + 0.5 * a;
  const bool large = y < 0.5 && sum * y < 1 + 0.5 * b;
  if (large || (below < 0 && !small)) {
    Tails tails = BetaTails(y, x, b, a);
    tails.lower = !tails.lower;
    return tails;
  }
  Tails tails;
  tails.logSlope = LogBetaSlope(x, y, a, b);
  tails.lower = true;
  const double least = std::min(a, b);
  if (least >= kLargeShape && below < 0.3 * least) {
    const double zeta = std::sqrt(2 * BetaDeviance(x, y, a, b) / least);
    tails.ratio = LargeShapeRatio(least, least / sum, a <= b ? -zeta : zeta);
  } else if (small) {
    tails.ratio = Series(1 / a, [=](int n) { return x * (sum + n) / (a + 1 + n); });
  } else {
    const double odds = x / y;
    const auto coefficient = [=](int n) {
      const int m = (n + 1) / 2;
      const double s = a + n - 1;
      return odds * (n % 2 == 0 ? m * (sum + m - 1) : (a + m - 1) * (m - b)) / (s * (s + 1));
    };
    tails.ratio = ContinuedFraction(coefficient) / (a * y);
  }
  return tails;
}

double NormalDeviate(const LogTails& wanted) {
  return wanted.lower < wanted.upper ? zprobit(std::exp(wanted.lower)) : -zprobit(std::exp(wanted.upper));
}

double GammaQuantile(const LogTails& wanted, double shape) {
  // The cube root is approximately normal (Wilson and Hilferty); for small x the tail is a power of x.
  const double root = 1 - 1 / (9 * shape) + NormalDeviate(wanted) / (3 * std::sqrt(shape));
  double start = std::log(shape) + 3 * std::log(root);
  if (!(root > 0.3) || shape < 0.3) {
    start = (wanted.lower + zlgamma(shape + 1)) / shape;
    if (start > -1) start = std::log(std::fmax(0.5, -wanted.upper - zlgamma(shape)));
  }
  return FindLogQuantile(wanted, start,
                         [=](double v) { return LogTails::Of(GammaTails(std::exp(v), shape)); });
}

double BetaQuantile(const LogTails& wanted, double a, double b) {
  double start = std::log(a / b);
  if (a > 1 && b > 1) {  // initial value of AS 109
    const double z = NormalDeviate(wanted), lambda = (z * z - 3) / 6;
    const double s = 1 / (2 * a - 1), t = 1 / (2 * b - 1), h = 2 / (s + t);
    const double w = z * std::sqrt(h + lambda) / h + (t - s) * (lambda + 0.8333 - 0.6666 / h);
    if (!std::isnan(w)) start += 2 * w;
  }
  return FindLogQuantile(wanted, start, [=](double v) {
    return LogTails::Of(BetaTails(1 / (1 + std::exp(-v)), 1 / (1 + std::exp(v)), a, b));
  });
}

}  // namespace zolt
