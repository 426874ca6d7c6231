/*
 * Computes F tails, densities and quantiles, and quantiles of Student's t, by way of the beta
 * distribution. An F value becomes the odds x ndf / ddf, and odds / (1 + odds) is a beta variable
 * with shapes ndf/2 and ddf/2. Noncentrality mixes such betas with Poisson weights. Quantiles are
 * found as logarithms of the odds and converted back at the end.
 */
#include "numeric/distributions/f_distribution.h"

#include <cmath>

#include "host/api/missing.h"
#include "numeric/distributions/noncentral.h"
#include "numeric/distributions/tails.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// The tails at x = `odds` ddf / ndf. If odds = w / (1 - w), then w has a beta distribution, to whose first
// shape noncentrality adds.
LogTails TailsAtOdds(double odds, double ndf, double ddf, double nc) {
  if (std::isinf(odds)) return kAllBelow;
  // Both w and its complement y come straight from the odds, because 1 - w would lose the digits
  // of a small y. Odds of 3 give y = 0.25 and w = 1 / (1 + 1/3) = 0.75.
  const double y = 1 / (1 + odds), w = odds < 1 ? odds * y : 1 / (1 + 1 / odds);
  const double a = 0.5 * ndf, b = 0.5 * ddf;
  if (nc == 0) return LogTails::Of(BetaTails(w, y, a, b));
  // The mixture's terms are largest near the k with k^2 + (a - mean w) k = mean w (a + b), whose
  // coefficients are passed on. The flag is true while x is below 1 + nc / ndf.
  const double mean = 0.5 * nc;
  const bool lower = odds * ddf < ndf + nc;
  return PoissonMixture(mean, 0.5 * (a - mean * w), mean * w * (a + b), lower,
                        [=](double k) { return LogTails::Of(BetaTails(w, y, a + k, b)); });
}

LogTails FTails(double x, double ndf, double ddf, double nc) {
  return TailsAtOdds(x * (ndf / ddf), ndf, ddf, nc);
}

// Returns NaN if the quantile exceeds the range of doubles. The search starts from a central distribution
// whose numerator is fitted to the mean and variance of the noncentral one.
double FQuantile(const LogTails& wanted, double ndf, double ddf, double nc) {
  // For ndf = 4 and nc = 6, fitted is 10 / 16 * 10 = 6.25, and the fitted chi-square is scaled by
  // 10 / 6.25 = 1.6. Dividing before multiplying avoids squaring a large sum.
  const double sum = ndf + nc, fitted = sum / (ndf + 2 * nc) * sum;
  double v = std::log(sum / fitted) + BetaQuantile(wanted, 0.5 * fitted, 0.5 * ddf);
  if (nc > 0) {
    v = FindLogQuantile(wanted, v, [=](double at) { return TailsAtOdds(std::exp(at), ndf, ddf, nc); });
  }
  // v is the logarithm of the odds, so adding ln(ddf / ndf) undoes the scaling in FTails.
  return std::exp(v + std::log(ddf / ndf));
}

bool AreValid(double x, double ndf, double ddf, double nc) {
  return x >= 0 && IsShape(ndf) && IsShape(ddf) && IsNoncentrality(nc);
}

// The mean exists for ddf > 2 and the standard deviation for ddf > 4; the limits lie slightly
// higher to keep the divisors away from 0. For ndf = 4, ddf = 10 and nc = 6 the mean is 10/4 * 10
// / 8 = 3.125 and sd is 3.125 * sqrt(0.76) = 2.724.
void SetMoments(FncRecord& r) {
  r.mean = r.sd = kMissing;
  if (r.ddf <= 2.000000010536712) return;
  const double sum = r.ndf + r.nc;
  r.mean = r.ddf / r.ndf * sum / (r.ddf - 2);
  if (r.ddf <= 4.000000010536712) return;
  r.sd = r.mean * std::sqrt(2 * ((r.ndf + 2 * r.nc) * (r.ddf - 2) / sum / sum + 1) / (r.ddf - 4));
}

bool HasValidShape(const FncRecord& r) {
  const auto inRange = [](double df) { return df > 0x1p-10 && df <= 0x1p53; };
  return inRange(r.ndf) && inRange(r.ddf) && IsNoncentrality(r.nc);
}

std::int32_t Evaluate(FncRecord& r) {
  if (!(r.x >= 0 && HasValidShape(r))) return 1;
  if (r.x == 0) {
    r.logP = -kLargest;
    r.logQ = 0;
    r.logDensity = r.ndf > 2 ? -kLargest : r.ndf == 2 ? 0 : kLargest;
    return 0;
  }
  if (r.haveMoments == 0) SetMoments(r);
  const LogTails tails = FTails(r.x, r.ndf, r.ddf, r.nc);
  r.logP = tails.lower;
  r.logQ = tails.upper;
  r.logDensity = tails.slope - std::log(r.x);
  return tails.AreNumbers() ? 0 : 1;
}

}  // namespace
}  // namespace zolt

using namespace zolt;

double zprbf(double f, double ndf, double ddf) {
  if (f < 0 || ndf <= 0 || ddf <= 0) return -1;
  if (f == 0) return 1;
  const double numerator = f * ndf, sum = numerator + ddf;
  if (IsMissing(sum) || !IsShape(ndf) || !IsShape(ddf)) return -2;
  // The upper tail of F is the lower tail of the complementary share, with the shapes swapped, so
  // a small p-value isn't obtained as 1 - p. For f = 2, ndf = 3 and ddf = 6, x is 6 / 12 = 0.5 and
  // the shapes are 3 and 1.5.
  const double x = ddf / sum, y = numerator / sum;
  // If a share underflows, x is already the limit: 0 for a huge f, 1 for a tiny one.
  if (x == 0 || y == 0) return x;
  return BetaTails(x, y, 0.5 * ddf, 0.5 * ndf).Lower();
}

std::int32_t zprbfNew(double* prob, double f, double ndf, double ddf) {
  const double upper = zprbf(f, ndf, ddf);
  *prob = upper < 0 || std::isinf(f) ? kMissing : upper;
  return upper < 0 ? static_cast<std::int32_t>(upper) : 0;
}

std::int32_t zqt(double* t, double p, double df) {
  if (!(p > 0 && p < 1 && IsShape(df))) return 1;
  *t = 0;
  // At the median 2p - 1 is 0 and its logarithm below would be infinite.
  if (p == 0.5) return 0;
  // The probability outside of [-t, t] is the lower tail of df / (df + t^2), which has a beta distribution.
  // Near the median its complement is exact.
  const LogTails wanted{std::log(2 * std::fmin(p, 1 - p)), std::log(std::fabs(2 * p - 1))};
  // The quantile is the logarithm of the odds df / t^2, hence the factor -0.5. For p = 0.75 and df
  // = 1 the outside probability is 0.5, the odds are 1 and t = 1.
  const double size = std::sqrt(df) * std::exp(-0.5 * BetaQuantile(wanted, 0.5 * df, 0.5));
  if (!std::isfinite(size)) return 1;
  *t = std::copysign(size, p - 0.5);
  return 0;
}

std::int32_t zplbfnc(double x, double ndf, double ddf, double nc, double* lower) {
  *lower = 0;
  if (!AreValid(x, ndf, ddf, nc)) return 1;
  if (x > 0) *lower = std::exp(FTails(x, ndf, ddf, nc).lower);
  return 0;
}

std::int32_t zldnfnc(double x, double ndf, double ddf, double nc, double* logDensity) {
  if (!AreValid(x, ndf, ddf, nc)) return 1;
  // For ndf = 2 the central density at 0 is 1, and just the Poisson term k = 0, with weight
  // e^(-nc/2), contributes there.
  if (x == 0) {
    *logDensity = ndf == 2 ? -0.5 * nc : kMissing;
    return 0;
  }
  const LogTails tails = FTails(x, ndf, ddf, nc);
  if (!tails.AreNumbers()) return 1;
  *logDensity = tails.slope - std::log(x);
  return 0;
}

std::int32_t zlogFNCApproxLarge(double f, double ndf, double ddf, double nc, double* logP, double* logQ) {
  if (!AreValid(f, ndf, ddf, nc)) return 1234567;
  // f = 0 takes the limits directly: the logarithms of 0 and 1.
  const LogTails tails = f > 0 ? FTails(f, ndf, ddf, nc) : LogTails{kLogOfZero, 0};
  *logP = tails.lower;
  *logQ = tails.upper;
  return 0;
}

std::int32_t zlogfnc(FncRecord* record) {
  FncRecord& r = *record;
  return ServeRequest(
      r, [&] { return Evaluate(r); },
      [&](const LogTails& wanted) {
        return HasValidShape(r) ? FQuantile(wanted, r.ndf, r.ddf, r.nc) : kMissing;
      },
      [&] { return zldnfnc(r.x, r.ndf, r.ddf, r.nc, &r.logDensity); });
}
