// Beta variates and ratios derived from them: a switching method if both parameters are below 1, otherwise
// Cheng's algorithms BB and BC; closed forms if a parameter is 1.
#include <algorithm>
#include <cmath>
#include <limits>

#include "numeric/random/draw.h"

#include "numeric/precision.h"

namespace zolt {
namespace {

// A beta variate and its distance from 1, which may be much smaller than the precision of the variate.
struct Fraction {
  double x;
  double rest;

  Fraction Reversed() const { return {rest, x}; }
};

// Needs both parameters below 1. With probability setup.left the candidate lies in [0, t] and
// follows x^(a-1), otherwise it lies above t and its rest follows rest^(b-1). The exponential
// variate e then accounts for the factor of the density that the candidate leaves out.
Fraction DrawSwitching(ZrandStream& stream, const BetaSetup& setup) {
  const double t = setup.split;
  const double toOne = setup.splitRest;
  for (Attempts attempts;; attempts.Spend()) {
    const double u = Uniform(stream);
    const double e = -std::log(Uniform(stream));
    if (u <= setup.left) {
      // Given u <= setup.left, the quotient is uniform again, so no further draw is needed.
      const double x = t * std::pow(u / setup.left, 1 / setup.a);
      const double slope = 1 - setup.b;
      // With r = (1 - x) / toOne, log(r) <= r - 1. The first test thus implies the second and
      // merely saves a logarithm.
      if (e >= slope * (t - x) / toOne || e >= slope * std::log((1 - x) / toOne)) return {x, 1 - x};
    } else {
      // The rest is computed first and x from it: a rest of 1e-20 survives here although x rounds
      // to 1.
      const double rest = toOne * std::pow((1 - u) / (1 - setup.left), 1 / setup.b);
      const double x = 1 - rest;
      const double slope = 1 - setup.a;
      if (e >= slope * (x / t - 1) || e >= slope * std::log(x / t)) return {x, rest};
    }
  }
}

// The fraction of the smaller parameter.
Fraction DrawBB(ZrandStream& stream, const BetaSetup& setup) {
  for (Attempts attempts;; attempts.Spend()) {
    const double u1 = Uniform(stream);
    const double u2 = Uniform(stream);
    const double v = setup.beta * std::log(u1 / (1 - u1));
    const double w = setup.smaller * std::exp(v);
    const double z = u1 * u1 * u2;
    const double r = setup.gamma * v - 1.38629436;
    const double total = setup.larger + w;
    const auto accepted = [&] {
      // Accepts many candidates before log(z) has to be computed.
      if (setup.smaller + r - w + 2.60943791 > 5 * z) return true;
      const double logarithm = std::log(z);
      return setup.smaller + r - w >= logarithm || r + setup.sum * std::log(setup.sum / total) >= logarithm;
    };
    // Both parts are quotients by the same total, so neither suffers from a subtraction.
    if (accepted()) return {w / total, setup.larger / total};
  }
}

// The fraction of the larger parameter.
Fraction DrawBC(ZrandStream& stream, const BetaSetup& setup) {
  for (Attempts attempts;; attempts.Spend()) {
    const double u1 = Uniform(stream);
    const double u2 = Uniform(stream);
    const double z = u1 * u1 * u2;
    // Rejects by comparing polynomials of u1 and u2, before any logarithm or exponential is spent
    // on the candidate.
    if (u1 < 0.5 ? 0.25 * u2 + z - u1 * u2 >= setup.k1 : z >= setup.k2) continue;

    const double v = setup.beta * std::log(u1 / (1 - u1));
    // Beyond this limit larger * exp(v) would be infinite and w / total NaN. With w capped at
    // kLargest the quotient is 1.
    const bool overflows = v > setup.overflow;
    const double w = overflows ? kLargest : setup.larger * std::exp(v);
    const double total = setup.smaller + w;
    const auto accepted = [&] {
      if (u1 >= 0.5 && z <= 0.25) return true;
      // With w capped, sum / total may underflow to 0; the added smallest normal number keeps the
      // logarithm finite.
      const double ratio = setup.sum / total + (overflows ? std::numeric_limits<double>::min() : 0);
      return setup.sum * (v + std::log(ratio)) - 1.38629436 >= std::log(z);
    };
    if (accepted()) return {w / total, setup.smaller / total};
  }
}

// For a parameter that equals 1.
Fraction DrawPower(ZrandStream& stream, double a, double b) {
  const double u = Uniform(stream);
  if (b != 1) return {1 - std::pow(u, 1 / b), std::pow(u, 1 / b)};
  // For a = 1e20 the power rounds to 1 and a plain subtraction would give 0; expm1 keeps the small
  // rest.
  return {std::pow(u, 1 / a), -std::expm1(std::log(u) / a)};
}

Fraction DrawFraction(ZrandStream& stream, double a, double b) {
  // Written as a negation so that NaN parameters are caught too.
  if (!(a > 0 && b > 0)) return {kMissing, kMissing};
  if (a == 1 || b == 1) return DrawPower(stream, a, b);
  const BetaSetup& setup = Prepare(stream.variates.beta, a, b);
  if (setup.larger < 1) return DrawSwitching(stream, setup);
  if (setup.smaller > 1) {
    const Fraction fraction = DrawBB(stream, setup);
    // DrawBB returns the share of the smaller parameter, but the caller wants that of a. For a =
    // 3, b = 2 the result is therefore reversed.
    return a == setup.smaller ? fraction : fraction.Reversed();
  }
  const Fraction fraction = DrawBC(stream, setup);
  return a == setup.larger ? fraction : fraction.Reversed();
}

}  // namespace

// Computes just the constants of the method that DrawFraction selects, so the conditions here and
// there must agree: 0.5 and 0.7 lead to DrawSwitching, 2 and 3 to DrawBB, 0.5 and 2 to DrawBC. For
// a = b = 0.5, odds is 1, and split and left are both 0.5.
BetaSetup::BetaSetup(double p, double q)
    : a(p), b(q), smaller(std::min(p, q)), larger(std::max(p, q)), sum(p + q) {
  if (larger < 1) {
    const double odds = std::sqrt(b * (1 - b) / (a * (1 - a)));
    split = 1 / (1 + odds);
    splitRest = odds / (1 + odds);
    left = b * split / (splitRest * a + b * split);
  } else if (smaller > 1) {
    beta = std::sqrt((sum - 2) / (2 * smaller * larger - sum));
    gamma = smaller + 1 / beta;
  } else {
    beta = 1 / smaller;
    const double delta = 1 + larger - smaller;
    k1 = delta * (0.0138888889 + 0.0416666667 * smaller) / (beta * larger - 0.777777778);
    k2 = 0.25 + (0.5 + 0.25 / delta) * smaller;
    overflow = kLargestLog - std::log(larger);
  }
}

double DrawBETA(ZrandStream& stream, double a, double b) { return DrawFraction(stream, a, b).x; }

double DrawF(ZrandStream& stream, double d1, double d2) {
  const Fraction fraction = DrawFraction(stream, d1 / 2, d2 / 2);
  if (IsMissing(fraction.x)) return kMissing;
  // Divides by the stored rest instead of 1 - x, which keeps large ratios accurate. A rest of 0
  // gives infinity, which is cut to kLargest.
  return std::min(d2 * fraction.x / d1 / fraction.rest, kLargest);
}

}  // namespace zolt
