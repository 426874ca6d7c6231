// The core of this folder. Chi-square, t, F and binomial limits are gamma and beta distributions in disguise,
// and the noncentral ones are mixtures of them: all of them are computed here, on the log scale where it
// matters, and always the smaller tail first, so that neither tail loses its digits.
//
// Every function of the folder works on its arguments alone: it may be called on any thread and needs no
// running host. Those with a C name are called by other modules too.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

namespace zolt {

// Stands for ln 0, so that differences of logarithms stay numbers.
inline constexpr double kLogOfZero = -0x1p512;

// ln(1 - e^t) for t <= 0: one tail from the other.
inline double LogComplement(double t) {
  if (t == 0) return kLogOfZero;
  return t > -0.7 ? std::log(-std::expm1(t)) : std::log1p(-std::exp(t));
}

// Shapes and degrees of freedom whose squares and reciprocals are doubles, too. Others are refused.
inline bool IsShape(double value) { return value > 1e-150 && value < 1e150; }
inline bool IsNoncentrality(double value) { return value >= 0 && value <= 0x1p53; }

// A distribution at a point. Its coordinate v is ln x, for the beta distribution ln(x / (1 - x)).
struct Tails {
  double logSlope;  // ln(dP / dv)
  double ratio;     // the computed tail over that slope
  bool lower;       // the lower tail is the computed one

  double Computed() const { return std::min(ratio * std::exp(logSlope), 1.0); }
  double Lower() const { return lower ? Computed() : 1 - Computed(); }
  double Upper() const { return lower ? 1 - Computed() : Computed(); }
};

// The same in logarithms. A quantile is asked for by the tails that it has.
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

// The quantile of a lower-tail probability above this one is left to those who know the upper tail.
inline constexpr double kMostLowerProb = 0.9999999894632878;

// For positive arguments. y is 1 - x, which may hold digits that x can't.
Tails GammaTails(double x, double shape);
Tails BetaTails(double x, double y, double a, double b);

// Their slopes alone, in logarithms: x^shape e^-x / Gamma(shape) and x^a y^b / B(a, b).
double LogGammaSlope(double x, double shape);
double LogBetaSlope(double x, double y, double a, double b);

double NormalDeviate(const LogTails& wanted);

// The coordinates at which the distributions have the wanted tails; NaN where they are beyond the doubles.
double GammaQuantile(const LogTails& wanted, double shape);
double BetaQuantile(const LogTails& wanted, double a, double b);

// Newton's method on the logit of the lower tail, kept between bounds. `at` gives the tails at a v. A bound
// itself means that the quantile isn't between them; NaN is for tails that are none.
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
    // Far out the slope has no digits left, and steps by it would lead nowhere.
    const bool closer = std::fabs(missing) < 0.5 * lastMissing;
    lastMissing = std::fabs(missing);
    v = inside && closer ? next : 0.5 * (least + most);
    if (v == least || v == most) return v;
  }
  return std::nan("");
}

// The same where v is a logarithm: NaN where its power is beyond the doubles.
template <typename At>
double FindLogQuantile(const LogTails& wanted, double start, At at) {
  constexpr double most = 708;
  const double v = FindQuantile(wanted, -most, most, start, at);
  return std::fabs(v) < most - 1e-6 ? v : std::nan("");
}

}  // namespace zolt
