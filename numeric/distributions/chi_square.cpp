/*
 * Computes chi-square tails, densities and quantiles by treating half the statistic as a gamma
 * variable whose shape is half the degrees of freedom. A noncentral distribution becomes a Poisson
 * mixture of such gammas. The exported functions check their arguments first, then go through
 * ChiSquareTails or ChiSquareQuantile, which inverts it by a search in ln x. Tails travel as
 * logarithms, together with the logarithm of x times the density.
 */
#include "numeric/distributions/chi_square.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "numeric/distributions/noncentral.h"
#include "numeric/distributions/tails.h"

namespace zolt {
namespace {

// With noncentrality the shape is df/2 + k, where k is Poisson with mean nc/2: df = 4 and nc = 6
// give shapes 2 + k and mean 3. The terms are largest near the k with k^2 + shape k = mean y, the
// quadratic whose coefficients are passed on. The flag tells whether x lies below the mean df +
// nc.
LogTails ChiSquareTails(double x, double df, double nc) {
  if (std::isinf(x)) return kAllBelow;
  const double y = 0.5 * x, shape = 0.5 * df;
  if (nc == 0) return LogTails::Of(GammaTails(y, shape));
  const double mean = 0.5 * nc;
  return PoissonMixture(mean, 0.5 * shape, mean * y, x < df + nc,
                        [=](double k) { return LogTails::Of(GammaTails(y, shape + k)); });
}

// Returns NaN if the quantile exceeds the range of doubles. The search starts from the central distribution
// with the same mean and variance (Patnaik).
double ChiSquareQuantile(const LogTails& wanted, double df, double nc) {
  // For df = 4 and nc = 6 the ratio is 1.6 and the fitted df 10 / 1.6 = 6.25, so the mean is 10
  // and the variance 2 * 1.6^2 * 6.25 = 32. Without noncentrality the ratio is 1 and the start is
  // already the answer.
  const double ratio = (df + 2 * nc) / (df + nc);
  double v = std::log(2 * ratio) + GammaQuantile(wanted, 0.5 * (df + nc) / ratio);
  if (nc > 0) {
    v = FindLogQuantile(wanted, v, [=](double at) { return ChiSquareTails(std::exp(at), df, nc); });
  }
  return std::exp(v);
}

std::int32_t Evaluate(CncRecord& r) {
  if (!(r.x > 0 && r.df >= 1e-8 && IsShape(r.df) && IsNoncentrality(r.nc))) return 1;
  // The moments are kept between calls, so a caller that changes df or nc must clear haveMoments.
  if (r.haveMoments == 0) {
    r.haveMoments = 1;
    r.mean = r.df + r.nc;
    r.sd = std::sqrt(2 * (r.df + 2 * r.nc));
  }
  const LogTails tails = ChiSquareTails(r.x, r.df, r.nc);
  r.logP = tails.lower;
  r.logQ = tails.upper;
  // The slope is the density with respect to ln x; subtracting ln x converts it to the density of
  // x.
  r.logDensity = tails.slope - std::log(r.x);
  return tails.AreNumbers() ? 0 : 1;
}

bool StoreQuantile(double* quantile, double p, double df) {
  // p = 0 is answered directly because its logarithm is infinite. A NaN quantile fails x >= 0,
  // which leaves the output untouched.
  const double x = p == 0 ? 0 : ChiSquareQuantile(LogTails::OfLower(p), df, 0);
  if (x >= 0) *quantile = x;
  return x >= 0;
}

}  // namespace
}  // namespace zolt

using namespace zolt;

double zpgx2f(double x, double df) {
  if (!(x >= 0 && (df == 0 || IsShape(df)))) return kMissing;
  // With df = 0 all probability lies at 0, so nothing is above x, even for x = 0. With df > 0,
  // Pr(X > 0) is 1.
  if (x == 0 || df == 0) return df > 0;
  return GammaTails(0.5 * x, 0.5 * df).Upper();
}

double zpgx2(double x, std::int64_t df) { return zpgx2f(x, static_cast<double>(df)); }

double zpgx2DF1(double x) { return x <= 0 ? 1 : zpgx2f(x, 1); }

std::int32_t zqc(double* quantile, double p, double df) {
  const bool valid = p >= 0 && p < 0.9999999999999 && df > 0 && df < 1e14;
  return valid && StoreQuantile(quantile, p, df) ? 0 : 1;
}

std::int32_t zqcl(double* quantile, double p, double df) {
  // p = 0 needs no limits on df, since StoreQuantile then returns 0 without using it.
  const bool valid = df > 0 && (p == 0 || (p > 0 && p <= kMostLowerProb && df > 1e-8 && df <= 0x1p53));
  return valid && StoreQuantile(quantile, p, df) ? 0 : 1;
}

std::int32_t zplbcnc(double x, double df, double nc, double* lower, double* upper) {
  *lower = *upper = kMissing;
  if (!(x >= 0 && IsShape(df) && IsNoncentrality(nc))) return 1;
  const LogTails tails = x > 0 ? ChiSquareTails(x, df, nc) : LogTails{kLogOfZero, 0};
  *lower = std::exp(tails.lower);
  *upper = std::exp(tails.upper);
  return 0;
}

std::int32_t zldncnc(double x, double df, double nc, double* logDensity) {
  if (!(x >= 0 && IsShape(df) && IsNoncentrality(nc))) return 1;
  // At 0 the density is finite and positive for df = 2 alone, where just the term k = 0
  // contributes: e^(-nc/2) / 2.
  if (x == 0) {
    *logDensity = df == 2 ? -0.5 * nc - std::log(2) : kMissing;
    return 0;
  }
  const LogTails tails = ChiSquareTails(x, df, nc);
  if (!tails.AreNumbers()) return 1;
  *logDensity = tails.slope - std::log(x);
  return 0;
}

std::int32_t zlogcnc(CncRecord* record) {
  CncRecord& r = *record;
  // The callbacks hold r by reference and so read the fields as they are when called.
  return ServeRequest(
      r, [&] { return Evaluate(r); },
      [&](const LogTails& wanted) {
        const bool valid = r.df > 1e-8 && r.df <= 0x1p53 && IsNoncentrality(r.nc);
        return valid ? ChiSquareQuantile(wanted, r.df, r.nc) : kMissing;
      },
      [&] { return zldncnc(r.x, r.df, r.nc, &r.logDensity); });
}
