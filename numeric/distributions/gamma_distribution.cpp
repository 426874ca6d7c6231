/*
 * Serves the gamma distribution through plain functions and through a record whose flags choose
 * the request. Tails come from GammaTails, and the density is its slope less ln x. A quantile is
 * stored as the record's x and then evaluated, so requests 4 and 8 fill in the logarithms too.
 */
#include "numeric/distributions/gamma_distribution.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "numeric/distributions/tails.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

bool HasShape(const GammaDistRecord& r) { return IsShape(r.shape) && r.shape > 1e-9; }

std::int32_t Evaluate(GammaDistRecord& r) {
  if (!(r.x >= 0 && HasShape(r))) return 1;
  // ln x doesn't exist at 0, so the limits are stored directly, with kLargest standing for an
  // infinite logarithm. The density there is 0 for shapes above 1, 1 for shape 1 and infinite
  // below.
  if (r.x == 0) {
    r.logCdf = -kLargest;
    r.logSdf = 0;
    r.logPdf = r.shape > 1 ? -kLargest : r.shape == 1 ? 0 : kLargest;
    return 0;
  }
  const LogTails tails = LogTails::Of(GammaTails(r.x, r.shape));
  r.logCdf = tails.lower;
  r.logSdf = tails.upper;
  r.logPdf = tails.slope - std::log(r.x);
  return tails.AreNumbers() ? 0 : 1;
}

std::int32_t Quantile(GammaDistRecord& r, const LogTails& wanted) {
  const double x = std::exp(GammaQuantile(wanted, r.shape));
  // Rejects NaN as well as a quantile that underflowed to 0, before x is overwritten.
  if (!(x > 0)) return 1;
  r.x = x;
  return Evaluate(r);
}

}  // namespace
}  // namespace zolt

using namespace zolt;

std::int32_t zigamma(double x, double shape, double* lower, double* upper, double* density) {
  *density = 0;
  if (!(x >= 0 && (shape == 0 || IsShape(shape)))) {
    *lower = *upper = -2;
    return 1;
  }
  // Shape 0 puts all probability at 0, so lower is 1 for every valid x. For a positive shape
  // nothing lies below x = 0, so upper is 1.
  if (x == 0 || shape == 0) {
    *lower = shape == 0;
    *upper = shape != 0;
    *density = shape == 1;
    return 0;
  }
  // For shapes below 1 the density grows without bound near 0, hence the cap at kLargest.
  const Tails tails = GammaTails(x, shape);
  *lower = tails.Lower();
  *upper = tails.Upper();
  *density = std::min(std::exp(tails.logSlope - std::log(x)), kLargest);
  return 0;
}

std::int32_t zldngam(double x, double shape, double* logDensity) {
  if (!(x >= 0 && IsShape(shape))) return 1;
  if (x == 0) {
    *logDensity = shape == 1 ? 0 : kMissing;
  } else {
    *logDensity = LogGammaSlope(x, shape) - std::log(x);
  }
  return 0;
}

std::int32_t zloggam(GammaDistRecord* record) {
  GammaDistRecord& r = *record;
  if (r.flags <= 0 || r.flags > 15) return 1;
  r.tol = std::max(r.tol, 8.881784197001256e-16);
  if (r.flags & 4) {
    if (!(HasShape(r) && r.prob > 0 && r.prob <= kMostLowerProb)) return 1;
    return Quantile(r, LogTails::OfLower(r.prob));
  }
  if (r.flags & 8) {
    if (HasShape(r) && r.upperProb > 0 && r.upperProb < 1 &&
        Quantile(r, LogTails::OfUpper(r.upperProb)) == 0) {
      return 0;
    }
    r.x = kMissing;
    return 1;
  }
  // With both flags set, zldngam runs last and replaces logPdf. At x = 0 with shape 2 that turns
  // -kLargest into ".".
  if (r.flags & 1 && Evaluate(r) != 0) return 1;
  return r.flags & 2 ? zldngam(r.x, r.shape, &r.logPdf) : 0;
}
