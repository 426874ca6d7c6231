#include "numeric/likelihood/family.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "host/api/missing.h"
#include "numeric/distributions/gamma_function.h"
#include "numeric/distributions/normal.h"
#include "numeric/likelihood/jet.h"
#include "numeric/likelihood/vectorized.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kLogSqrtPi = 0.5723649429247002;
constexpr double kLargestMean = 1.3407807929943e154;

// Like GuardedLog.
template <int kVariables>
Jet<kVariables> L(const Jet<kVariables>& x) {
  if (x.value > kSmallMean) return Log(x);
  return Jet<kVariables>::Chain(x, GuardedLog(x.value), 1 / kSmallMean, 0);
}
template <int kVariables>
Jet<kVariables> Log1p(const Jet<kVariables>& x) {
  const double inverse = 1 / (1 + x.value);
  return Jet<kVariables>::Chain(x, std::log1p(x.value), inverse, -inverse * inverse);
}
// log(1 + x) / x - 1, which is 0 at x = 0.
template <int kVariables>
Jet<kVariables> LogShare(const Jet<kVariables>& x) {
  const double t = x.value;
  double value = 0, slope = 0, curvature = 0;
  if (t < 0.1) {
    for (double n = 17; n > 0; --n) {  // sums up (-t)^n / (n + 1)
      curvature = -2 * slope - t * curvature;
      slope = -value - t * slope;
      value = 1 / (n + 1) - t * value;
    }
    curvature = -2 * slope - t * curvature;
    slope = -value - t * slope;
    value *= -t;
  } else {
    value = std::log1p(t) / t - 1;
    slope = (1 / (1 + t) - 1 - value) / t;
    curvature = -(1 / ((1 + t) * (1 + t)) + 2 * slope) / t;
  }
  return Jet<kVariables>::Chain(x, value, slope, curvature);
}
// log(gamma(y + k) / gamma(k) / k^y) for k = 1 / x, without cancellation; its limit for x = 0 is 0.
template <int kVariables>
Jet<kVariables> LogRise(double y, const Jet<kVariables>& x) {
  if (x.value > 0.01) {
    const Jet<kVariables> k = 1 / x;
    return LogGamma(y + k) - LogGamma(k) + y * Log(x);
  }
  const auto lack = [](const Jet<kVariables>& z) {  // remainder of Stirling's formula
    const Jet<kVariables> square = z * z;
    return z * (1 / 12.0 - square * (1 / 360.0 - square * (1 / 1260.0)));
  };
  const Jet<kVariables> part = y * x;
  return y * LogShare(part) + (y - 0.5) * Log1p(part) + lack(x / (1 + part)) - lack(x);
}
template <int kVariables>
Jet<kVariables> Square(const Jet<kVariables>& x) {
  return x * x;
}

// The log likelihood of a row for distributions without a scale.
template <typename Number>
Number WithoutScale(const Family& family, const Observation& row, const Number& mu) {
  const double y = row.response, w = row.weight, n = row.trials;
  switch (family.kind) {
    case Family::kPoisson: return w * (y * L(mu) - mu);
    case Family::kBinomial: return w * (y * L(mu) + (n - y) * L(1 - mu));
    case Family::kBinary: return w * L(y != 0 ? mu : 1 - mu);
    case Family::kGeometric: return y * L(mu / w) - (y + w) * Log(1 + mu / w);
    case Family::kExponential:
      return w * (GuardedLog(y * w) - L(mu)) - y * w / mu - GuardedLog(y) - zlgamma(w);
    default: return kMissing;
  }
}

// The log likelihood of a row for distributions with a scale `phi`.
template <typename Number>
Number WithScale(const Family& family, const Observation& row, const Number& mu, const Number& phi) {
  const double y = row.response, w = row.weight, n = row.trials;
  switch (family.kind) {
    case Family::kNormal: return -0.5 * (Log(phi / w) + w * Square(y - mu) / phi);
    case Family::kGamma: {
      const Number a = phi * w, t = y * a / mu;
      return a * Log(t) - t - LogGamma(a);
    }
    case Family::kInverseGaussian: return -0.5 * (Log(phi / w) + w * Square(y - mu) / (y * phi * Square(mu)));
    case Family::kNegativeBinomial: {
      const Number excess = phi / w;
      const Number part = mu * excess;  // variance relative to a Poisson distribution
      return LogRise(y, excess) + y * (L(mu) - Log1p(part)) - mu * (1 + LogShare(part));
    }
    case Family::kBeta: {
      const Number rho = phi / w, a = mu * rho, b = rho - a;
      return LogGamma(rho) + (a - 1) * GuardedLog(y) + (b - 1) * GuardedLog1m(y) - LogGamma(a) - LogGamma(b);
    }
    case Family::kGeneralizedPoisson: {
      const Number v = Exp(-phi) / w, theta = mu - (mu - y) * (1 - v);
      return (y - 1) * L(theta) + L(mu * v) - theta;
    }
    case Family::kBetaBinomial: {  // the binomial part, plus the effect of varying probabilities
      const Number rest = 1 - mu, excess = 1 / phi;
      return w * (y * Log(mu) + (n - y) * Log(rest) + LogRise(y, excess / mu) +
                  LogRise(n - y, excess / rest) - LogRise(n, excess));
    }
    case Family::kT: {
      const double nu = family.tDF;
      return -0.5 * Log(phi * nu / w) - 0.5 * (nu + 1) * Log(1 + w * Square(y - mu) / (nu * phi));
    }
    case Family::kWeibull: {
      const Number z = Log(y / mu) / phi;
      return -w * ((phi - 1) * z + Exp(z) + Log(mu * phi));
    }
    case Family::kFoldedNormal: {
      const Number s = phi / w, a = -0.5 * Square(y - mu) / s, b = -0.5 * Square(y + mu) / s;
      const bool isNear = a.value >= b.value;
      const Number &large = isNear ? a : b, &small = isNear ? b : a;
      return -kLogSqrtTwoPi - 0.5 * Log(s) + large + Log(1 + Exp(small - large));
    }
    default: return kMissing;
  }
}

RowLikelihood LogisticLikelihoodOf(const Observation& row, double eta) {
  RowLikelihood found{};
  FindLogistic(&eta, &row.response, &row.trials, 1, &found.value, &found.slope, &found.curvature);
  return {row.weight * found.value, row.weight * found.slope, row.weight * found.curvature};
}

// The logarithm of a probability and its derivatives by the linear predictor. They are exact however close to
// 0 or 1 the probability is, for example in a row that contradicts all others.
struct LogChance {
  double value = 0, slope = 0, curvature = 0;
};

LogChance LogNormalChance(double eta) {
  constexpr double kTail = -5;
  const double logDensity = -0.5 * eta * eta - kLogSqrtTwoPi;
  if (eta > kTail) {
    const double chance = zprbnrm(eta), ratio = std::exp(logDensity) / chance;
    return {std::log(chance), ratio, -ratio * (eta + ratio)};
  }
  double ratio;
  (void)zmillsr(-eta, &ratio);
  return {logDensity + std::log(ratio), 1 / ratio, -(eta + 1 / ratio) / ratio};
}

// Of no event, or of any, if the predictor is the logarithm of their mean number.
LogChance LogPoissonChance(double eta, bool isAny) {
  constexpr double kFar = 700;
  const double mean = std::exp(std::clamp(eta, -kFar, kFar));
  if (!isAny) return {-mean, -mean, -mean};
  const double none = std::exp(-mean), any = -std::expm1(-mean), slope = mean * none / any;
  return {std::log(any), slope, slope * (1 - mean / any)};
}

// Of the event or its opposite.
LogChance LogChanceOf(const Link& link, double eta, bool isEvent) {
  const bool isProbit = link.kind == Link::kProbit, isLogLog = link.kind == Link::kLogLog;
  const bool isMirrored = isLogLog || (isProbit && !isEvent);
  const double x = isMirrored ? -eta : eta;
  LogChance found = isProbit ? LogNormalChance(x) : LogPoissonChance(x, isEvent != isLogLog);
  if (isMirrored) found.slope = -found.slope;
  return found;
}

// For events whose link function is that of a probability.
RowLikelihood EventLikelihoodOf(const Family& family, const Observation& row, double eta) {
  const double events = family.kind == Family::kBinary ? row.response != 0 : row.response;
  RowLikelihood sum{};
  for (const bool isEvent : {true, false}) {
    const double times = row.weight * (isEvent ? events : row.trials - events);
    if (times == 0) continue;
    const auto [value, slope, curvature] = LogChanceOf(family.link, eta, isEvent);
    sum.value += times * value;
    sum.slope += times * slope;
    sum.curvature += times * curvature;
  }
  return sum;
}

// The t distribution is a normal one in which rows far from their mean have small weights. These are constant
// here.
RowLikelihood ReweightedLikelihoodOf(const Family& family, const Observation& row, double eta, double scale) {
  RowLikelihood found = LikelihoodOf(family, row, eta, scale);
  const double mean = InverseLink(family.link, eta), slope = DerMuDerLinp(family.link, mean, eta);
  const double square = row.weight * (row.response - mean) * (row.response - mean) / scale;
  const double weight = row.weight * (family.tDF + 1) / (family.tDF + square);
  found.curvature = -weight * slope * slope / scale;
  found.scaleCurvature = -0.5 / (scale * scale);
  found.mixed = 0;
  return found;
}

// Each row has at least this part of an event, and of a trial without one, so that the likelihood falls
// towards the limits of the mean.
RowLikelihood LikelihoodWithinLimits(const Family& family, Observation row, double eta, double part) {
  part = std::min(part, row.trials / 2);
  row.response = std::max(row.response, part);
  if (!family.HasEvents()) return LikelihoodOf(family, row, eta, 1);
  row.response = std::min(row.response, row.trials - part);
  return LikelihoodOf({Family::kBinomial, family.link}, row, eta, 1);
}

// For an extreme predictor the mean rounds to 0 or 1. This must be allowed if it agrees with the response,
// since a single invalid row would stop the optimization.
bool IsInRange(const Family& family, double mu, double scale, double response) {
  const bool mayCount = mu > 0 || (mu == 0 && response == 0);
  switch (family.kind) {
    case Family::kNormal:
    case Family::kT:
    case Family::kFoldedNormal: return scale > 0;
    case Family::kGamma:
    case Family::kInverseGaussian:
    case Family::kWeibull: return scale > 0 && mu > 0;
    case Family::kNegativeBinomial: return scale > 0 && mayCount;
    case Family::kBeta: return scale > 0 && mu > 0 && mu < 1;
    case Family::kBetaBinomial: return scale > 0 && mu >= 0 && mu <= 1;
    case Family::kGeneralizedPoisson:
    case Family::kPoisson:
    case Family::kGeometric: return mayCount;
    case Family::kExponential: return mu > 0;
    default: return mu >= 0 && mu <= 1;
  }
}

}  // namespace

Link::Kind Family::UsualLink(Kind kind) {
  switch (kind) {
    case kPoisson:
    case kGamma:
    case kNegativeBinomial:
    case kGeometric:
    case kExponential:
    case kGeneralizedPoisson:
    case kWeibull: return Link::kLog;
    case kBinary:
    case kBeta:
    case kBetaBinomial: return Link::kLogit;
    case kInverseGaussian: return Link::kPowerMinus2;
    default: return Link::kIdentity;
  }
}

bool Family::HasScale() const {
  switch (kind) {
    case kNone:
    case kPoisson:
    case kBinomial:
    case kBinary:
    case kGeometric:
    case kExponential: return false;
    default: return true;
  }
}

bool Family::PredictsProbability() const {
  const bool isShare = link.kind == Link::kLogit || link.kind == Link::kProbit ||
                       link.kind == Link::kCLogLog || link.kind == Link::kLogLog;
  return HasEvents() && isShare;
}

bool Family::HasScaleInUnits() const {
  return kind == kNormal || kind == kInverseGaussian || kind == kT || kind == kFoldedNormal;
}

double MeanOfDist(const Family& family, double mu, double scale) {
  if (family.kind == Family::kWeibull) return mu * GuardedExp(zlgamma(1 + scale));
  if (family.kind != Family::kFoldedNormal) return mu;
  const double deviation = std::sqrt(scale);
  return deviation * std::sqrt(2 / std::numbers::pi) * GuardedExp(-mu * mu / (2 * scale)) +
         mu * (1 - 2 * zprbnrm(-mu / deviation));
}

double VarianceofDist(const Family& family, double mu, const double* scale, const double* trials) {
  constexpr double kSmallest = 1.110223024625157e-13;
  const double phi = scale ? *scale : 1;
  const auto among = [&](double variance) {
    return !trials ? variance : *trials > 0 ? variance / *trials : 0;
  };
  const auto variance = [&]() -> double {
    switch (family.kind) {
      case Family::kPoisson: return mu;
      case Family::kBinomial: return among(mu * (1 - mu));
      case Family::kBinary: return mu * (1 - mu);
      case Family::kGamma: return mu * mu / phi;
      case Family::kInverseGaussian: return mu * mu * mu * phi;
      case Family::kNegativeBinomial: return mu + phi * mu * mu;
      case Family::kGeometric: return mu + mu * mu;
      case Family::kExponential: return mu * mu;
      case Family::kBeta: return scale ? mu * (1 - mu) / (1 + phi) : mu * (1 - mu);
      case Family::kGeneralizedPoisson: {
        const double share = scale && phi > 0 ? GuardedExp(-2 * phi) : 1;
        return share < kSmallest ? kMissing : mu / share;
      }
      case Family::kBetaBinomial: return among(mu * (1 - mu) * (trials ? 1 + (*trials - 1) / (1 + phi) : 1));
      case Family::kT: return phi * (family.tDF > 2 ? family.tDF / (family.tDF - 2) : 1);
      case Family::kWeibull: {  // variance for the scale given by the predictor
        const double mean = GuardedExp(zlgamma(1 + phi));
        return mu * mu * (GuardedExp(zlgamma(1 + 2 * phi)) - mean * mean);
      }
      case Family::kFoldedNormal: {  // variance for the mean of the underlying normal distribution
        const double mean = MeanOfDist(family, mu, phi);
        return mu * mu + phi - mean * mean;
      }
      default: return phi;
    }
  }();
  return std::abs(mu) < kLargestMean && std::isfinite(variance) ? variance : kMissing;
}

RowLikelihood LikelihoodOf(const Family& family, const Observation& row, double eta, double scale,
                           bool isPreliminary) {
  constexpr RowLikelihood kImpossible{kMissing, 0, 0};
  if (family.IsLogistic()) return LogisticLikelihoodOf(row, eta);
  if (isPreliminary) {
    return family.HasScale() ? ReweightedLikelihoodOf(family, row, eta, scale)
                             : LikelihoodWithinLimits(family, row, eta, scale);
  }
  if (family.PredictsProbability()) return EventLikelihoodOf(family, row, eta);
  const double mean = InverseLink(family.link, eta);
  if (IsMissing(mean) || !IsInRange(family, mean, scale, row.response)) return kImpossible;
  const double slope = DerMuDerLinp(family.link, mean, eta);
  const double curvature = Der2MuDerLinp2(family.link, mean, eta);
  const bool isChance = family.HasEvents() || family.kind == Family::kBetaBinomial;
  const double possible = isChance ? std::clamp(mean, kSmallMean, 1 - kSmallMean) : mean;
  if (!family.HasScale()) {
    const Jet<1> predictor = Jet<1>::Variable(0, eta);
    const Jet<1> found = WithoutScale(family, row, Jet<1>::Chain(predictor, possible, slope, curvature));
    return {found.value, found.first[0], found.second[0]};
  }
  const Jet<2> predictor = Jet<2>::Variable(0, eta), phi = Jet<2>::Variable(1, scale);
  const Jet<2> found = WithScale(family, row, Jet<2>::Chain(predictor, possible, slope, curvature), phi);
  return {found.value, found.first[0], found.second[0], found.first[1], found.second[2], found.second[1]};
}

double LikelihoodConstant(const Family& family, const Observation& row) {
  const double y = row.response, w = row.weight, n = row.trials;
  switch (family.kind) {
    case Family::kNormal: return -kLogSqrtTwoPi;
    case Family::kPoisson: return -zlgamma(y + 1) * w;
    case Family::kBinomial:
    case Family::kBetaBinomial: return w * (zlgamma(n + 1) - zlgamma(y + 1) - zlgamma(n + 1 - y));
    case Family::kGamma: return -GuardedLog(y);
    case Family::kInverseGaussian: return -1.5 * std::log(y) - kLogSqrtTwoPi;
    case Family::kNegativeBinomial:
    case Family::kGeneralizedPoisson: return -zlgamma(y + 1);
    case Family::kGeometric: return zlgamma(y + w) - zlgamma(y + 1) - zlgamma(w);
    case Family::kT: return zlgamma((family.tDF + 1) / 2) - kLogSqrtPi - zlgamma(family.tDF / 2);
    default: return 0;
  }
}

bool GetPseudoData(const Family& family, const Observation& row, WorkingResponse& working) {
  constexpr double kNear0 = 1e-13, kNear1 = 0.9999999999999;
  const double n = row.trials;
  if (family.kind == Family::kWeibull && family.link.kind == Link::kLog) {  // least squares of logarithms
    working = {GuardedLog(row.response) - row.offset, 1};
    return true;
  }
  const double adjustment = family.HasEvents() ? 0.25 : 0.5, mean = row.response / n;
  // Avoids means that no row can have or at which the variance would be 0.
  const bool isShare =
      family.HasEvents() || family.kind == Family::kBeta || family.kind == Family::kBetaBinomial;
  const bool isLinkOfShares = family.link.kind == Link::kLogit || family.link.kind == Link::kProbit ||
                              family.link.kind == Link::kCLogLog || family.link.kind == Link::kLogLog;
  const bool isAnything = family.kind == Family::kNormal || family.kind == Family::kT;
  const bool isPositive = family.link.kind == Link::kLog || family.link.kind == Link::kPowerMinus2;
  double start = mean;
  if (isShare || isLinkOfShares) {
    if (!(mean > kNear0 && mean < kNear1)) start = (row.response + adjustment) / (n + 2 * adjustment);
    if (!(start > kNear0 && start < kNear1)) return false;
  } else if (!isAnything || family.link.kind != Link::kIdentity) {
    if ((isPositive ? mean : std::abs(mean)) <= kNear0)
      start = (row.response + adjustment) / (n + adjustment);
    if (isPositive && start <= kNear0) return false;
  }
  const double eta = LinpFromInverseLink(family.link, start);
  const double slope = DerMuDerLinp(family.link, start, eta);
  const double variance = VarianceofDist(family, start, nullptr, n != 1 ? &n : nullptr);
  if (IsMissing(eta) || IsMissing(slope) || slope == 0 || !(variance > 0)) return false;
  working = {(mean - start) / slope + eta - row.offset, slope * slope / variance};
  return std::isfinite(working.response) && std::isfinite(working.weight);
}

double DetermineScale(const Family& family, double errorSS, double observations, double meanResponse) {
  constexpr double kOfExtremeValues = 0.77969680123;  // sqrt(6) / pi
  const double variance = errorSS / observations;
  if (!family.HasScale() || !(variance > 0) || !std::isfinite(variance)) return 1;
  switch (family.kind) {
    case Family::kWeibull: return std::sqrt(variance) * kOfExtremeValues;
    case Family::kGamma: return variance > kSmallMean ? 1 / variance : 1;
    case Family::kBeta: {
      const double eta = LinpFromInverseLink(family.link, meanResponse);
      const double slope = DerMuDerLinp(family.link, meanResponse, eta);
      const double precision = meanResponse * (1 - meanResponse) / (slope * variance) - 1;
      return precision > 0 ? precision : variance;
    }
    case Family::kGeneralizedPoisson:
      return variance > meanResponse && meanResponse > 0 ? 0.5 * std::log(variance / meanResponse) : variance;
    default: return variance;
  }
}

Status CheckResponseValue(Family::Kind kind, double response) {
  constexpr double kTiny = 1.110223024625157e-13;
  switch (kind) {
    case Family::kPoisson:
    case Family::kNegativeBinomial:
    case Family::kGeometric:
    case Family::kExponential:
    case Family::kGeneralizedPoisson:
    case Family::kFoldedNormal: return response < 0 ? ZOLT_E_RESPONSE_NEGATIVE : Status();
    case Family::kBinary: {
      const bool isOne =
          response >= 0.5 && std::abs(response - 1) <= kTiny * std::max(std::abs(response), 1.0);
      return response == 0 || isOne || IsMissing(response) ? Status() : ZOLT_E_RESPONSE_NOT_BINARY;
    }
    case Family::kGamma:
    case Family::kInverseGaussian:
    case Family::kWeibull: return response <= 0 ? ZOLT_E_RESPONSE_NOT_POSITIVE : Status();
    case Family::kBeta: return response <= 0 || response >= 1 ? ZOLT_E_RESPONSE_NOT_A_SHARE : Status();
    default: return {};
  }
}

}  // namespace zolt
