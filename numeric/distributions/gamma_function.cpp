/*
 * Computes logarithms of gamma and beta functions, also multivariate ones, and the first two
 * derivatives of ln Gamma. Moderate arguments are moved by recurrences into a short interval
 * covered by a ratio of polynomials; large ones use asymptotic series. The derivatives reach
 * arguments below 0.5 by reflection. The beta and multivariate functions build on zlgamma, which
 * signals a bad argument by its value, -99, while those with a result pointer return a status.
 */
#include "numeric/distributions/gamma_function.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "host/api/missing.h"
#include "numeric/distributions/polynomial.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kPi = std::numbers::pi;
constexpr double kLeastArgument = 2.225073858507202e-308;
// How close to a pole the derivatives give up. zdigama scales it with the argument: at x = -1000
// the margin is 1e-9.
constexpr double kPoleDistance = 1e-12;

// ln Gamma(1 + x) for x in [0, 1]. Both formulas are precise near their zeros.
double LogGammaOneToTwo(double x) {
  // ln Gamma is 0 at 1 and at 2. Each half takes the nearer zero out as a factor, x or x - 1, so
  // that the relative error stays small there.
  if (x < 0.5) {
    return x *
           Polynomial(x, -0.5772156649015329, -0.8017986934675778, 0.2079812846119617, 0.7494577256954738,
                      0.36252537533106266, 0.05692342633165193, 0.002126546376940967) /
           Polynomial(x, 1, 2.8139668163177345, 2.9550965510668346, 1.4276752135116328, 0.31469269123782706,
                      0.026724016735058816, 0.0005124543681927987);
  }
  const double z = x - 1;
  return z *
         Polynomial(z, 0.42278433509846713, 0.9712118746069075, 0.8058203645027399, 0.3098673634213962,
                    0.05678875296955259, 0.004410493669232917, 9.627912858833401e-05) /
         Polynomial(z, 1, 1.5344580849517535, 0.8949255863507323, 0.24611091348667924, 0.03194668377437606,
                    0.0016767266689027731, 2.1326962979603636e-05);
}

// ln z - 1/(2z) - psi(z) for z >= 20.
double DigammaTail(double z) {
  const double u = 1 / (z * z);
  return u * Polynomial(u, 0.08333333333333333, -0.008333333333333333, 0.003968253968253968,
                        -0.004166666666666666, 0.007575757575757576, -0.0210927960927961, 0.08333333333333333,
                        -0.443259803921569);
}

double DigammaOfPositive(double x) {
  if (x >= 20) return std::log(x) - 0.5 / x - DigammaTail(x);
  // Uses psi(x + 1) = psi(x) + 1/x to bring x into [1, 2]. 3.5 adds 1/2.5 and 1/1.5 and ends at
  // 1.5; 0.25 subtracts 4 and ends at 1.25. x must be positive, or a step could divide by 0.
  double sum = 0;
  while (x > 2) sum += 1 / --x;
  for (; x < 1; ++x) sum -= 1 / x;
  const double t = x - 1.4616321449683622;  // distance from the zero of psi
  return sum + t *
                   Polynomial(t, 0.9676722454476212, 1.204498326430075, 0.5378360457327382,
                              0.10584618401804752, 0.008905175232167111, 0.0002457423193842438,
                              4.6358835743887255e-07) /
                   Polynomial(t, 1, 1.7022927992025696, 1.067560678680108, 0.31252643484142645,
                              0.04399281485507783, 0.002693446899164847, 5.07487259536148e-05);
}

double TrigammaOfPositive(double x) {
  if (x > 1e35) return 1 / x;
  // The series in 1/x starts 1/x + 1/(2x^2) + 1/(6x^3): for x = 100, 0.01 + 0.00005 + 0.00000017.
  if (x > 25) {
    const double t = 1 / x, u = t * t;
    return t *
           (1 + t * (0.5 + t * Polynomial(u, 0.16666666666666666, -0.03333333333333333, 0.023809523809523808,
                                          -0.03333333333333333, 0.07575757575757576, -0.2531135531135531)));
  }
  double sum = 0;
  for (; x < 6; ++x) sum += 1 / (x * x);
  while (x >= 6) {
    --x;
    sum -= 1 / (x * x);
  }
  const double w = x - 6.5;
  return sum + Polynomial(w, 0.16628453574995825, 0.0993741848240434, 0.0223858766303939,
                          0.002253271559834363, 8.552400851648394e-05, -1.3926211662443963e-15) /
                   Polynomial(w, 1, 0.7635231680342955, 0.23383445541222814, 0.035912632976248214,
                              0.002766415611841837, 8.552400846207363e-05);
}

// Distance of x from the nearest integer; keeps the precision of sines and tangents of pi x.
double FromWhole(double x) { return x - std::round(x); }

}  // namespace
}  // namespace zolt

using namespace zolt;

// The correction that Stirling's formula for ln Gamma(x) needs. The series suits large x only;
// zlgamma and zlbeta use it from 15 on, where it is about 0.0056.
double zlgbern(double x) {
  const double t = 1 / x;
  return t * Polynomial(t * t, 0.08333333333333333, -0.002777777777777778, 0.0007936507936507937,
                        -0.0005952380952380953, 0.0008417508417508417, -0.0019175269175269176);
}

double zlgamma(double x) {
  if (x <= kLeastArgument) return -99;
  if (x >= 15) return kLogSqrtTwoPi - x + (x - 0.5) * std::log(x) + zlgbern(x);
  if (x < 1) return LogGammaOneToTwo(x) - std::log(x);
  // Collects the factors of Gamma(x) = (x - 1) Gamma(x - 1), so that one logarithm is enough. 4.5
  // gives 3.5 * 2.5 * 1.5 = 13.125 and leaves 1.5. As x is below 15, the product can't overflow.
  double factor = 1;
  while (x > 2) factor *= --x;
  return std::log(factor) + LogGammaOneToTwo(x - 1);
}

double zlbeta(double a, double b) {
  if (a <= kLeastArgument || b <= kLeastArgument) return 99;
  // Sorting means that one test decides: if q reaches 15, so does the sum, and zlgbern suits both,
  // while p may be of any size.
  const double p = std::min(a, b), q = std::max(a, b), sum = a + b;
  if (q < 15) return zlgamma(q) + zlgamma(p) - zlgamma(sum);
  // Stirling's formula for Gamma(q) and Gamma(p + q), rearranged so that their large terms don't cancel.
  return (q - 0.5 + p) * std::log1p(-p / sum) + p - p * std::log(q) + zlgamma(p) + zlgbern(q) - zlgbern(sum);
}

std::int32_t zlgammaMV(double a, std::int32_t order, double* result) {
  *result = kMissing;
  // The gamma functions multiplied here have arguments from least up to a in steps of 0.5, so
  // checking the smallest covers them all.
  const double least = a - (order - 1) * 0.5;
  if (least <= kLeastArgument || order < 1) return 1;
  double sum = order * 0.28618247146235004 * (order - 1);  // ln(pi) / 4
  // Two direct values are enough. For a = 5 and order 3 the arguments are 4, 4.5 and 5, and the
  // third term is ln Gamma(4) + ln 4.
  double last[2] = {zlgamma(least), order > 1 ? zlgamma(least + 0.5) : 0};
  for (std::int32_t i = 0; i < order; ++i) {
    // Gamma(y + 1) = y Gamma(y), separately for integer and half-integer steps.
    if (i >= 2) last[i % 2] += std::log(least + (i - 2) * 0.5);
    sum += last[i % 2];
  }
  *result = sum;
  return 0;
}

std::int32_t zlbetaMV(double a, double b, std::int32_t order, double* result) {
  const double least = (order - 1) * 0.5;
  if (order < 1 || a <= least || b <= least) return 1;
  // Order 1 goes to zlbeta, whose rearranged formula avoids the cancellation of the difference
  // below.
  if (order == 1) {
    *result = zlbeta(a, b);
    return 0;
  }
  double ofA, ofB, ofBoth;
  if (zlgammaMV(a, order, &ofA) != 0 || zlgammaMV(b, order, &ofB) != 0 ||
      zlgammaMV(a + b, order, &ofBoth) != 0) {
    return 1;
  }
  *result = ofA + ofB - ofBoth;
  return 0;
}

std::int32_t zdigama(double x, double* result) {
  if (!(x < 0.5)) {
    *result = DigammaOfPositive(x);
    return 0;
  }
  // Reflection: psi(x) = psi(1 - x) - pi / tan(pi x). The tangent repeats with each integer, so
  // the distance from the nearest one can replace x. For x = -2.25 that is -0.25, the tangent is
  // -1 and the result psi(3.25) + pi. Beyond 2^53 each double is an integer and thus a pole.
  const double fromPole = FromWhole(x);
  if (-x > 0x1p53 || std::fabs(fromPole) < kPoleDistance * std::max(1.0, -x)) {
    *result = kMissing;
    return 1;
  }
  *result = DigammaOfPositive(1 - x) - kPi / std::tan(kPi * fromPole);
  return 0;
}

std::int32_t zdigamadiff(double x, double y, double* result) {
  *result = 0;
  if (std::fabs(x - y) <= 1e-12 * std::max(std::fabs(x), std::fabs(y))) return 0;
  double low = std::min(x, y), high = std::max(x, y), difference;  // psi(low) - psi(high)
  // Subtracting two large, close values would cancel most digits. Instead low is stepped to within
  // 1 of high, and the two series are subtracted term by term: 30 and 32.5 give -1/30 - 1/31 and
  // leave 32 and 32.5. The limits bound the number of steps and make sure that adding 1 changes
  // low.
  if (low > 0 && high > 20 && high - low < 1000 && high < 0x1p53) {
    difference = 0;
    for (; high - low > 1; ++low) difference -= 1 / low;
    difference += std::log1p((low - high) / high) - 0.5 * (high - low) / (low * high) - DigammaTail(low) +
                  DigammaTail(high);
  } else {
    double ofLow, ofHigh;
    if (zdigama(low, &ofLow) != 0 || zdigama(high, &ofHigh) != 0) return 1;
    difference = ofLow - ofHigh;
  }
  *result = x <= y ? difference : -difference;
  return 0;
}

double ztigama(double x, std::int32_t* status) {
  *status = 0;
  if (!(x < 0.5)) return TrigammaOfPositive(x);
  // The reflection here is psi'(x) + psi'(1 - x) = (pi / sin(pi x))^2. For x = -0.5 the sine is 1
  // and the result pi^2 - psi'(1.5) = 8.935. Near a pole the sine is close to 0, and -1e35 is
  // returned with status 1.
  const double sine = std::sin(kPi * FromWhole(x));
  if (std::fabs(sine) < kPoleDistance) {
    *status = 1;
    return -1e35;
  }
  return kPi * kPi / (sine * sine) - TrigammaOfPositive(1 - x);
}
