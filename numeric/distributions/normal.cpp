/*
 * Builds the normal distribution on approximations of erf near 0 and of erfc elsewhere. Phi is
 * taken from erfc, so the lower tail keeps its relative precision until it is cut to 0 near
 * -37.64. From a distance of 5 on, the logarithms use Mills' ratio instead, which remains
 * representable where the tail itself doesn't. The quantile, the difference and the inverse
 * Gaussian distribution are arranged to avoid cancellation or overflow.
 */
#include "numeric/distributions/normal.h"

#include <cmath>
#include <numbers>

#include "numeric/distributions/continued_fraction.h"
#include "numeric/distributions/polynomial.h"
#include "numeric/distributions/tails.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kSqrtHalf = 0.7071067811865476;
constexpr double kDensityAtZero = 0.3989422804014327;

// Up to this limit erf is computed directly, because 1 - erfc would cancel for small arguments.
constexpr double kSmall = 0.46875;

// erf(x) / x for |x| <= kSmall, as a function of z = x^2. This and the next function are W. J. Cody's
// rational Chebyshev approximations (1969).
double ErfOverX(double z) {
  return Polynomial(z, 3209.37758913846947, 377.485237685302021, 113.864154151050156, 3.16112374387056560,
                    0.185777706184603153) /
         Polynomial(z, 2844.23683343917062, 1282.61652607737228, 244.024637934444173, 23.6012909523441209, 1);
}

// erfc(y) for y above kSmall.
double ErfcOfLarge(double y) {
  const double square = y * y;
  // Beyond this, at y near 26.6, e^-square would be below the smallest normal double, about
  // 2.2e-308.
  if (square > 708.3964185) return 0;
  if (y <= 4) {
    return std::exp(-square) *
           Polynomial(y, 1230.33935479799725, 2051.07837782607147, 1712.04761263407058, 881.952221241769090,
                      298.635138197400131, 66.1191906371416295, 8.88314979438837594, 0.564188496988670089,
                      2.15311535474403846e-8) /
           Polynomial(y, 1230.33935480374942, 3439.36767414372164, 4362.61909014324716, 3290.79923573345963,
                      1621.38957456669019, 537.181101862009858, 117.693950891312499, 15.7449261107098347, 1);
  }
  const double u = 1 / square;
  const double ratio = u *
                       Polynomial(u, 6.58749161529837803e-4, 0.0160837851487422766, 0.125781726111229246,
                                  0.360344899949804439, 0.305326634961232344, 0.0163153871373020978) /
                       Polynomial(u, 2.33520497626869185e-3, 0.0605183413124413191, 0.527905102951428412,
                                  1.87295284992346047, 2.56852019228982242, 1);
  return (std::numbers::inv_sqrtpi - ratio) * (std::exp(-square) / y);
}

}  // namespace
}  // namespace zolt

using namespace zolt;

double zferf(double x) {
  const double y = std::fabs(x);
  // The negated comparison also sends NaN this way, so that it reaches the result.
  if (!(y > kSmall)) return x * ErfOverX(x * x);
  return std::copysign(1 - ErfcOfLarge(y), x);
}

double zferfc(double x) {
  const double y = std::fabs(x);
  if (!(y > kSmall)) return 1 - x * ErfOverX(x * x);
  return x > 0 ? ErfcOfLarge(y) : 2 - ErfcOfLarge(y);
}

// Computing 1 + erf instead would cancel in the lower tail, where Phi(-10) is only about 7.6e-24.
double zprbnrm(double x) { return 0.5 * zferfc(-x * kSqrtHalf); }

std::int32_t zmillsr(double x, double* ratio) {
  // For large x the product in the other branch would be infinity times 0. At x = 0 that branch
  // gives sqrt(2 pi) / 2 = 1.2533.
  if (x >= 5) {
    const double u = 1 / (x * x);
    *ratio = ContinuedFraction([u](int n) { return n * u; }) / x;
  } else {
    *ratio = std::exp(0.5 * x * x + kLogSqrtTwoPi) * zprbnrm(-x);
  }
  return 0;
}

std::int32_t zlognrm(double x, double* logLower, double* logUpper, double* logDensity) {
  *logDensity = -0.5 * x * x - kLogSqrtTwoPi;
  const double distance = std::fabs(x);
  double tail;  // beyond this distance
  // At x = -40 Phi is 0 as a double, but the log density -800.919 plus the log ratio -3.690 gives
  // -804.608.
  if (distance >= 5) {
    zmillsr(distance, &tail);
    tail = std::log(tail) + *logDensity;
  } else {
    tail = std::log(zprbnrm(-distance));
  }
  *(x > 0 ? logUpper : logLower) = tail;
  *(x > 0 ? logLower : logUpper) = LogComplement(tail);
  return 0;
}

double zprobit(double p) {
  if (p == 0) return -37.64030867301702;  // `zprbnrm` returns 0 for smaller arguments
  if (p == 1) return 7.941345326170997;   // the quantile of 1 - 1e-15
  if (p < 1e-16) {
    const double target = std::log(p);
    // The start is below the quantile. As ln Phi is concave, the steps approach from that side:
    // for p = 1e-20 from -9.597 to about -9.262.
    double x = -std::sqrt(-2 * target), difference, lower, upper, density;
    do {  // Newton's method; NaN for a negative p
      zlognrm(x, &lower, &upper, &density);
      difference = lower - target;
      // The slope of ln Phi is e^(density - lower), so dividing by it means multiplying by
      // e^(lower - density).
      x -= std::exp(lower - density) * difference;
    } while (std::fabs(difference) > 1e-9 * std::fabs(target));
    return x;
  }
  // r = sqrt(-2 ln q) - sqrt(2 ln 2), computed without cancellation near the median.
  const double q = p <= 0.5 ? p : 1 - p;
  const double ofHalf = q > 0.25 ? std::log1p(2 * q - 1) : std::log(2 * q);
  // The difference of two roots is the difference of their squares, -2 ln(2q), divided by their
  // sum. It is exactly 0 at p = 0.5.
  const double r = -2 * ofHalf / (std::sqrt(2 * (std::numbers::ln2 - ofHalf)) + 1.1774100225154747);
  double x;
  if (q > 0.01) {
    x = r *
        Polynomial(r, 1.4756646266356057, 3.827787912267809, 3.926527220876258, 2.0524292014826053,
                   0.5906175347671243, 0.09433047102597236, 0.007748014532123519, 0.00023850990628812184) /
        Polynomial(r, 1, 2.757985744718407, 3.0193046324086072, 1.6853868285749263, 0.5155497927835685,
                   0.08675117268832777, 0.007472090148248392, 0.00023846672191006805);
  } else {
    // Here q is at most 0.01 and r at least about 1.857, so the reciprocal is finite and small.
    const double u = 1 / r;
    x = r *
        Polynomial(u, 1.3896718225467155e-05, 0.0009933095513250212, 0.021322238814693088, 0.1971184884114817,
                   0.9208235553699621, 2.302486886454419, 2.9349133839409465, 1.4756630668977935,
                   2.2366406817573622e-07) /
        Polynomial(u, 1.389640654034189e-05, 0.000977052221781334, 0.020255719894916695, 0.1775558927085442,
                   0.7785719242838022, 1.8195065884540687, 2.152916059924272, 1);
  }
  return p > 0.5 ? x : -x;
}

double DiffNormal(double a, double b, double h) {
  if (std::fabs(a - b) < 0.0001) {
    const double s = b * b;  // Taylor's series at b
    return std::exp(-0.5 * s) * kDensityAtZero * h *
           Polynomial(h, 1, -b / 2, (s - 1) / 6, b * (3 - s) / 24, (s * (s - 6) + 3) / 120);
  }
  // For a = 10 and b = 9 both lower tails round to 1 and their difference would vanish; the upper
  // tails give about 1.1e-19.
  return a > 0 && b > 0 ? zprbnrm(-b) - zprbnrm(-a) : zprbnrm(a) - zprbnrm(b);
}

double zprbigs(double x, double shape) {
  if (x == 0) return 0;
  const double root = std::sqrt(x), scale = std::sqrt(shape);
  const double u = scale * (root - 1 / root), w = scale * (root + 1 / root);
  double ratio;
  // Computed directly, the second term would need e^800 for shape 400, which overflows, while
  // Phi(-w) vanishes.
  zmillsr(w, &ratio);
  // The second term is e^(2 shape) Phi(-w), and u^2 = w^2 - 4 shape.
  return zprbnrm(u) + std::exp(-0.5 * u * u) * kDensityAtZero * ratio;
}
