/*
 * Converts between linear predictors and means for a link, and finds the first and second
 * derivatives of the mean. Local functions hold the formulas by kind of link; the exported ones
 * pass their results through Finite, which turns infinities and NaN into missing values. The
 * derivatives take the mean along with the predictor, and it must be the inverse link of that same
 * predictor, since many formulas mix the two.
 */
#include "numeric/likelihood/links.h"

#include <cmath>

#include "host/api/missing.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

constexpr double kDensityAtZero = 0.3989422804014327;  // of the normal distribution

// Powers near 0 count as the logarithm. The formulas test this before their switch, so 1 /
// link.power is not reached with a power of 0.
bool IsLog(const Link& link) {
  return link.kind == Link::kLog || (link.kind == Link::kPower && std::abs(link.power) < kSmallMean);
}

double PowerOf(const Link& link, double x, double exponent) {
  if (x > 0) return GuardedExp(std::log(x) * exponent);
  // With power 3 and a predictor of -8, the exponent 1/3 gives -2.
  return link.isOddPower ? -GuardedExp(std::log(std::abs(x)) * exponent) : kMissing;
}

double Finite(double value) { return std::isfinite(value) ? value : kMissing; }

double Mean(const Link& link, double eta) {
  if (IsLog(link)) return GuardedExp(eta);
  switch (link.kind) {
    case Link::kLogit: {
      // The absolute value keeps the odds at 1 or less, so they can't overflow. A predictor of 2
      // gives odds 0.135 and mean 0.881, and -2 gives 0.119.
      const double odds = GuardedExp(-std::abs(eta));
      return eta > 0 ? 1 / (1 + odds) : odds / (1 + odds);
    }
    case Link::kProbit: return zprbnrm(eta);
    case Link::kCLogLog: return 1 - GuardedExp(-GuardedExp(eta));
    case Link::kLogLog: return GuardedExp(-GuardedExp(-eta));
    case Link::kReciprocal: return 1 / eta;
    case Link::kPowerMinus2: return 1 / std::sqrt(eta);
    case Link::kPower: return PowerOf(link, eta, 1 / link.power);
    default: return eta;
  }
}

double Slope(const Link& link, double mu, double eta) {
  if (IsLog(link)) return mu;
  switch (link.kind) {
    case Link::kIdentity: return 1;
    case Link::kLogit: return mu * (1 - mu);
    case Link::kProbit: return kDensityAtZero * GuardedExp(-eta * eta / 2);
    case Link::kCLogLog: return GuardedExp(eta) * GuardedExp(-GuardedExp(eta));
    case Link::kLogLog: return mu * GuardedExp(-eta);
    case Link::kReciprocal: return -mu * mu;
    case Link::kPowerMinus2: return -0.5 * mu * mu * mu;
    case Link::kPower: return mu / eta / link.power;
    default: return kMissing;
  }
}

double Curvature(const Link& link, double mu, double eta) {
  if (IsLog(link)) return mu;
  switch (link.kind) {
    case Link::kIdentity: return 0;
    case Link::kLogit: return mu * (1 - mu) * (1 - 2 * mu);
    case Link::kProbit: return -eta * kDensityAtZero * GuardedExp(-eta * eta / 2);
    case Link::kCLogLog: {
      const double odds = GuardedExp(eta);
      return odds * GuardedExp(-odds) * (1 - odds);
    }
    case Link::kLogLog: {
      const double odds = GuardedExp(-eta);
      return mu * odds * (odds - 1);
    }
    case Link::kReciprocal: return 2 * mu / eta / eta;
    case Link::kPowerMinus2: return 0.75 * std::pow(mu, 5);
    // For power 2 and predictor 9 the mean is 3, and this gives 3 / 162 * -0.5 = -1/108.
    case Link::kPower: return mu / (eta * link.power * eta) * (1 / link.power - 1);
    default: return kMissing;
  }
}

double Predictor(const Link& link, double mu) {
  if (IsLog(link)) return GuardedLog(mu);
  const bool isZero = std::abs(mu) <= kSmallMean;
  switch (link.kind) {
    // The guarded logarithms keep this finite at the ends: a mean of 0 gives about -28.5, a mean
    // of 1 about 28.5.
    case Link::kLogit: return GuardedLog(mu) - GuardedLog1m(mu);
    case Link::kProbit: return zprobit(mu);
    case Link::kCLogLog: return GuardedLog(-GuardedLog1m(mu));
    case Link::kLogLog: return -GuardedLog(-GuardedLog(mu));
    case Link::kReciprocal: return isZero ? kMissing : 1 / mu;
    case Link::kPowerMinus2: return isZero ? kMissing : 1 / (mu * mu);
    case Link::kPower:
      if (mu > 0) return GuardedExp(link.power * GuardedLog(mu));
      return link.isOddPower ? -GuardedExp(link.power * GuardedLog(std::abs(mu))) : kMissing;
    default: return mu;
  }
}

}  // namespace

double GuardedExp(double x) {
  constexpr double kMost = 704.782712893384, kLeast = -708.3964185;
  return x > kMost ? kMissing : x < kLeast ? 0 : std::exp(x);
}

double GuardedLog(double x) {
  // The line meets the logarithm at kSmallMean with the same value and slope, so there is no jump.
  // At 0 it is log(kSmallMean) - 1, about -28.5.
  return x > kSmallMean ? std::log(x) : std::log(kSmallMean) + (x - kSmallMean) / kSmallMean;
}

double GuardedLog1m(double mu) {
  const double rest = 1 - mu;
  return rest > kSmallMean ? std::log(rest) : std::log(kSmallMean) + ((1 - kSmallMean) - mu) / kSmallMean;
}

double InverseLink(const Link& link, double eta) { return Finite(Mean(link, eta)); }
double DerMuDerLinp(const Link& link, double mu, double eta) { return Finite(Slope(link, mu, eta)); }
double Der2MuDerLinp2(const Link& link, double mu, double eta) { return Finite(Curvature(link, mu, eta)); }
double LinpFromInverseLink(const Link& link, double mu) { return Finite(Predictor(link, mu)); }

}  // namespace zolt
