/*
 * Computes probabilities, densities and quantiles of the beta distribution. The numerical work is
 * left to BetaTails, LogBetaSlope and BetaQuantile; the code here checks arguments, answers the
 * ends 0 and 1 itself, and converts the results. Some functions take plain arguments, while
 * zlogbet works on a record whose flags select the request and which also receives the results.
 */
#include "numeric/distributions/beta_distribution.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/api/missing.h"
#include "numeric/distributions/tails.h"

namespace zolt {
namespace {

constexpr double kLargestShape = 0x1p53;
constexpr double kInfinity = std::numeric_limits<double>::infinity();

// False for NaN as well.
bool IsProbability(double p) { return p >= 0 && p <= 1; }

void SetMoments(BetaDistRecord& r) {
  // Whoever changes a or b in a record must reset momentsSet, or the old moments stay.
  if (r.momentsSet != 0) return;
  const double sum = r.a + r.b;
  r.mean = r.a / sum;
  // Ratios avoid the product a * b, which could overflow. For a = 2 and b = 3 this is sqrt(0.4 *
  // 0.6 / 6) = 0.2.
  r.sd = std::sqrt(r.mean * (r.b / sum) / (sum + 1));
  r.momentsSet = 1;
}

std::int32_t Evaluate(BetaDistRecord& r) {
  SetMoments(r);
  r.tol = std::max(r.tol, 5.551115123125785e-16);
  if (r.a > kLargestShape || r.b > kLargestShape) return 1;
  if (r.x == 0 || r.x == 1) {
    // Only with shape 1 on its side is the density at an end finite and above 0. It then equals
    // the other shape: 3 at x = 0 for a = 1 and b = 3.
    if ((r.x == 0 ? r.a : r.b) != 1) return 1;
    r.logPdf = std::log(r.x == 0 ? r.b : r.a);
    r.logCdf = r.x == 0 ? -kInfinity : 0;
    r.logSdf = r.x == 0 ? 0 : -kInfinity;
    return 0;
  }
  const double y = 1 - r.x;
  const LogTails tails = LogTails::Of(BetaTails(r.x, y, r.a, r.b));
  r.logCdf = tails.lower;
  r.logSdf = tails.upper;
  // The slope refers to ln(x / y), which changes by 1 / (x * y) per unit of x.
  r.logPdf = tails.slope - std::log(r.x * y);
  return tails.AreNumbers() ? 0 : 1;
}

double Quantile(const LogTails& wanted, double a, double b) {
  // Inverts ln(x / (1 - x)), so 0 becomes 0.5.
  return 1 / (1 + std::exp(-BetaQuantile(wanted, a, b)));
}

std::int32_t AnswerQuantile(BetaDistRecord& r) {
  const bool fromUpper = r.flags & 8;
  const double given = fromUpper ? r.upperProb : r.prob;
  if (!IsProbability(given)) return 1;
  if (given == 0 || given == 1) {
    // x is 1 for a lower probability of 1 or an upper one of 0, otherwise 0.
    r.x = (given == 1) != fromUpper;
    return 0;
  }
  SetMoments(r);
  r.tol = std::max(r.tol, 5.551115123125785e-16);
  r.x = Quantile(fromUpper ? LogTails::OfUpper(given) : LogTails::OfLower(given), r.a, r.b);
  // r.x keeps the computed value even if the status is 1.
  return r.x >= 2.225073858507202e-293 && r.x <= 0.999999999999889 ? 0 : 1;
}

}  // namespace
}  // namespace zolt

using namespace zolt;

std::int32_t zibeta(double x, double a, double b, double* prob, double* density) {
  // This status leaves both results untouched, while -1 leaves *prob at -1 and *density at 0.
  if (a > kLargestShape || b > kLargestShape) return 1;
  *density = 0;
  *prob = -1;
  if (!(IsProbability(x) && IsShape(a) && IsShape(b))) return -1;
  if (x == 0 || x == 1) {
    *prob = x;
    return 0;
  }
  const double y = 1 - x;
  const Tails tails = BetaTails(x, y, a, b);
  if (std::isnan(tails.ratio)) return -1;
  *prob = tails.Lower();
  *density = std::exp(tails.logSlope - std::log(x * y));
  return 0;
}

// Unlike Evaluate, this returns 0 with a missing value at an end whose shape isn't 1.
std::int32_t zldnbet(double x, double a, double b, double* logDensity) {
  if (!(IsProbability(x) && IsShape(a) && IsShape(b))) return 1;
  if (x == 0 || x == 1) {
    *logDensity = (x == 0 ? a : b) == 1 ? std::log(x == 0 ? b : a) : kMissing;
  } else {
    *logDensity = LogBetaSlope(x, 1 - x, a, b) - std::log(x * (1 - x));
  }
  return 0;
}

std::int32_t zprobin(double* x, double p, double a, double b) {
  *x = -1;
  if (!(IsProbability(p) && IsShape(a) && IsShape(b))) return 1;
  const double quantile = p == 0 || p == 1 ? p : Quantile(LogTails::OfLower(p), a, b);
  // Also catches NaN, so *x stays -1 on failure.
  if (!IsProbability(quantile)) return 1;
  *x = quantile;
  return 0;
}

std::int32_t zlogbet(BetaDistRecord* record) {
  BetaDistRecord& r = *record;
  if (r.flags == 0) r.flags = 1;
  if (!(IsShape(r.a) && IsShape(r.b))) return 1;
  // Only the first match counts, in the order 1, then 4 or 8, then 2: flags of 6 give a quantile
  // but no density.
  if (r.flags & 1) return IsProbability(r.x) ? Evaluate(r) : 1;
  if (r.flags & (4 | 8)) return AnswerQuantile(r);
  return r.flags & 2 ? zldnbet(r.x, r.a, r.b, &r.logPdf) : 0;
}
