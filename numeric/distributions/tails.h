// Gamma and beta distributions, on which all others in this folder are based: chi-square, t, F and binomial
// limits are transformations of them, and noncentral distributions are mixtures. Computes the smaller tail
// first, on the log scale if necessary, so that neither tail loses precision.
//
// All functions in this folder are thread-safe and don't need a running host. Those with a C name are also
// called by other modules.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

namespace zolt {

// Represents ln 0, so that differences of logarithms remain numbers.
inline constexpr double kLogOfZero = -0x1p512;

// ln(1 - e^t) for t <= 0: computes one tail from the other.
inline double LogComplement(double t) {
  if (t == 0) return kLogOfZero;
  return t > -0.7 ? std::log(-std::expm1(t)) : std::log1p(-std::exp(t));
}

// Shapes and degrees of freedom must have squares and reciprocals in the range of doubles.
inline bool IsShape(double value) { return value > 1e-150 && value < 1e150; }
inline bool IsNoncentrality(double value) { return value >= 0 && value <= 0x1p53; }

// A distribution at a point. Its coordinate v is ln x, or ln(x / (1 - x)) for the beta distribution.
struct Tails {
  double logSlope;  // ln(dP / dv)
  double ratio;     // the computed tail divided by the slope
  bool lower;       // whether the lower tail was computed

  double Computed() const { return std::min(ratio * std::exp(logSlope), 1.0); }
  double Lower() const { return lower ? Computed() : 1 - Computed(); }
  double Upper() const { return lower ? 1 - Computed() : Computed(); }
};

// The logarithms of both tails. They also specify a quantile to be found.
struct LogTails {
  double lower;
  double upper;
  double slope = 0;

  bool AreNumbers() const { return !std::isnan(lower + slope); }

  static LogTails OfLower(double p) { return {std::log(p), std::log1p(-p)}; }
  static LogTails OfUpper(double q) { return {std::log1p(-q), std::log(q)}; }
  static LogTails Of(const Tails& tails) {
    const double computed = std::clamp(std::log(tails.ratio) + tails.logSlope, kLogOfZero, 0.0);
    const double other = LogComplement(computed);
    return {tails.lower ? computed : other, tails.lower ? other : computed, tails.logSlope};
  }
};

// Quantiles of larger lower-tail probabilities must be requested by their upper tail.
inline constexpr double kMostLowerProb = 0.9999999894632878;

// For positive arguments. y = 1 - x, possibly more precise than x.
Tails GammaTails(double x, double shape);
Tails BetaTails(double x, double y, double a, double b);

// Only the logarithms of the slopes: x^shape e^-x / Gamma(shape) and x^a y^b / B(a, b).
double LogGammaSlope(double x, double shape);
double LogBetaSlope(double x, double y, double a, double b);

double NormalDeviate(const LogTails& wanted);

// The coordinates at which the distributions have the given tails; NaN outside the range of doubles.
double GammaQuantile(const LogTails& wanted, double shape);
double BetaQuantile(const LogTails& wanted, double a, double b);

// Newton's method on the logit of the lower tail, restricted to bounds. `at` returns the tails at v. Returns
// a bound if the quantile isn't between them, and NaN for invalid tails.
template <typename At>
double FindQuantile(const LogTails& wanted, double least, double most, double start, At at) {
  const double target = wanted.lower - wanted.upper;
  double v = start > least && start < most ? start : 0.5 * (least + most);
  double lastMissing = std::numeric_limits<double>::infinity();
  for (int i = 0; i < 200; ++i) {
    const LogTails tails = at(v);
    const double missing = target - (tails.lower - tails.upper);
    (missing > 0 ? least : most) = v;
    const double next = v + missing * std::exp(tails.lower + tails.upper - tails.slope);
    const bool inside = next > least && next < most;
    if (std::fabs(missing) <= 1e-8 * std::fmax(1, std::fabs(target))) return inside ? next : v;
    // Far out the slope loses its precision, so its steps would be useless; bisect instead.
    const bool closer = std::fabs(missing) < 0.5 * lastMissing;
    lastMissing = std::fabs(missing);
    v = inside && closer ? next : 0.5 * (least + most);
    if (v == least || v == most) return v;
  }
  return std::nan("");
}

// The same if v is a logarithm: NaN if its exponential is outside the range of doubles.
template <typename At>
double FindLogQuantile(const LogTails& wanted, double start, At at) {
  constexpr double most = 708;
  const double v = FindQuantile(wanted, -most, most, start, at);
  return std::fabs(v) < most - 1e-6 ? v : std::nan("");
}

}  // namespace zolt
