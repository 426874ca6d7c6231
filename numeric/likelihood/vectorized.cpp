/*
 * Computes log likelihoods and their derivatives for whole columns of rows. FindLikelihoods picks
 * the loop for a distribution and link, and prepares what depends on the scale alone; FindLogistic
 * is called directly. The loops use the local exponential and logarithms instead of library calls,
 * so that they can run on vectors. Output columns are declared __restrict and so must not overlap
 * each other or the inputs. The columns for the scale are written for normal and gamma
 * distributions only.
 */
#include "numeric/likelihood/vectorized.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>

#include "host/api/clones.h"
#include "numeric/distributions/gamma_function.h"

namespace zolt {
namespace {

// Horner's method; the coefficients begin with that of the highest power.
template <typename... Next>
inline double Polynomial(double x, double sum, Next... next) {
  ((sum = sum * x + next), ...);
  return sum;
}

// Exponential function without calls and branches, so that loops can be vectorized. Infinite above 708: a
// constant there would look like a maximum to searches.
inline double ExpOf(double x) {
  constexpr double kMost = 708, kRound = 0x1.8p52;  // adding it rounds to an integer in the lowest bits
  constexpr double kLog2High = 0x1.62e42feep-1, kLog2Low = 0x1.a39ef35793c76p-33;
  // Within these bounds the power of 2 below stays from -1021 to 1021, so the exponent field of
  // the result can't overflow.
  const double bounded = std::min(std::max(x, -kMost), kMost);
  // Subtracting kRound again leaves x / log(2) rounded to an integer. Compiler options that
  // reorder floating-point sums would cancel the two steps and break this.
  const double shifted = bounded * 1.4426950408889634 + kRound, whole = shifted - kRound;
  // The high part of log(2) has few enough bits that its product with the integer is exact; the
  // low part adds what it lacks. The rest is at most about 0.35 in size, where the series
  // converges quickly.
  const double r = bounded - whole * kLog2High - whole * kLog2Low;
  const double power = 1 + (r + r * r *
                                    Polynomial(r, 1 / 6227020800.0, 1 / 479001600.0, 1 / 39916800.0,
                                               1 / 3628800.0, 1 / 362880.0, 1 / 40320.0, 1 / 5040.0,
                                               1 / 720.0, 1 / 120.0, 1 / 24.0, 1 / 6.0, 0.5));
  constexpr int kFraction = 52;  // bits of the mantissa
  // The shift moves the integer from the lowest bits into the exponent field, so the addition
  // multiplies by a power of 2; negative ones wrap around correctly. For x = 1 the integer is 1,
  // the rest 0.307 and the power 1.359, which doubles to 2.718.
  const double result = std::bit_cast<double>(std::bit_cast<std::uint64_t>(power) +
                                              (std::bit_cast<std::uint64_t>(shifted) << kFraction));
  return x > kMost ? std::numeric_limits<double>::infinity() : result;
}

// log(1 + x) for x from 0 to 1.
inline double LogOf1(double x) {
  // Uses log(1 + x) = 2 * atanh(s), with s at most 1/3. As 1 + x is never formed, tiny x keep
  // their digits.
  const double s = x / (2 + x), square = s * s;
  const double sum =
      Polynomial(square, 1 / 33.0, 1 / 31.0, 1 / 29.0, 1 / 27.0, 1 / 25.0, 1 / 23.0, 1 / 21.0, 1 / 19.0,
                 1 / 17.0, 1 / 15.0, 1 / 13.0, 1 / 11.0, 1 / 9.0, 1 / 7.0, 1 / 5.0, 1 / 3.0, 1.0);
  return 2 * s * sum;
}

// Logarithm of positive normal numbers.
inline double LogOf(double x) {
  constexpr std::uint64_t kRootOfHalf = 0x3fe6a09e667f3bcd, kBias = std::uint64_t{1024} << 52;
  constexpr std::uint64_t kExponent = std::uint64_t{0xfff} << 52, kWhole = 0x4330000000000000;  // 2^52
  // Subtracting the bits of the root of 1/2 makes the exponent step there instead of at powers of
  // 2, so near1 lies between 0.707 and 1.414. For x = 6, near1 is 0.75 and the power 3: 2.079 -
  // 0.288 = 1.792.
  const auto bits = std::bit_cast<std::uint64_t>(x), shifted = bits - kRootOfHalf + kBias;
  // Splits x into a number near 1 and a power of 2.
  const double near1 = std::bit_cast<double>(bits - (shifted & kExponent) + kBias);
  // Placing the integer in the mantissa of 2^52 makes it a double without a conversion; 1024
  // removes the bias added above.
  const double power = std::bit_cast<double>((shifted >> 52) | kWhole) - (0x1p52 + 1024);
  const double s = (near1 - 1) / (near1 + 1), square = s * s;
  const double sum = Polynomial(square, 1 / 21.0, 1 / 19.0, 1 / 17.0, 1 / 15.0, 1 / 13.0, 1 / 11.0, 1 / 9.0,
                                1 / 7.0, 1 / 5.0, 1 / 3.0, 1.0);
  return power * std::numbers::ln2 + 2 * s * sum;
}

ZOLT_CLONES void FindPoisson(const double* predictors, const double* counts, std::size_t count,
                             const RowLikelihoods& found) {
  double *__restrict values = found.values, *__restrict slopes = found.slopes,
         *__restrict curvatures = found.curvatures;
  for (std::size_t i = 0; i < count; ++i) {
    const double mean = ExpOf(predictors[i]);
    // The logarithm of the factorial of the count is left out, as it depends on no parameter.
    values[i] = counts[i] * predictors[i] - mean;
    slopes[i] = counts[i] - mean;
    curvatures[i] = -mean;
  }
}

ZOLT_CLONES void FindExponential(const double* predictors, const double* responses, std::size_t count,
                                 const RowLikelihoods& found) {
  double *__restrict values = found.values, *__restrict slopes = found.slopes,
         *__restrict curvatures = found.curvatures;
  for (std::size_t i = 0; i < count; ++i) {
    const double ratio = responses[i] * ExpOf(-predictors[i]);
    values[i] = -predictors[i] - ratio;
    slopes[i] = ratio - 1;
    curvatures[i] = -ratio;
  }
}

// Constants for all rows of a gamma distribution.
struct GammaTerms {
  // These parts depend on the shape alone: the value is shape * log(shape) - log gamma(shape), and
  // the others come from its derivatives by the shape. They are computed once instead of for each
  // row.
  double shape, value, scaleSlope, scaleCurvature;
};
ZOLT_CLONES void FindGamma(const double* predictors, const double* responses, std::size_t count,
                           const GammaTerms& all, const RowLikelihoods& found) {
  double *__restrict values = found.values, *__restrict slopes = found.slopes,
         *__restrict curvatures = found.curvatures, *__restrict scaleSlopes = found.scaleSlopes,
         *__restrict scaleCurvatures = found.scaleCurvatures, *__restrict mixed = found.mixed;
  for (std::size_t i = 0; i < count; ++i) {
    const double ratio = responses[i] * ExpOf(-predictors[i]);
    // LogOf doesn't check its argument, so responses must be positive here.
    const double excess = LogOf(responses[i]) - predictors[i] - ratio;
    values[i] = all.shape * excess + all.value;
    slopes[i] = all.shape * (ratio - 1);
    curvatures[i] = -all.shape * ratio;
    scaleSlopes[i] = excess + all.scaleSlope;
    scaleCurvatures[i] = all.scaleCurvature;
    mixed[i] = ratio - 1;
  }
}

ZOLT_CLONES void FindNormal(const double* predictors, const double* responses, std::size_t count,
                            double variance, const RowLikelihoods& found) {
  double *__restrict values = found.values, *__restrict slopes = found.slopes,
         *__restrict curvatures = found.curvatures, *__restrict scaleSlopes = found.scaleSlopes,
         *__restrict scaleCurvatures = found.scaleCurvatures, *__restrict mixed = found.mixed;
  const double inverse = 1 / variance, half = 0.5 * std::log(variance);
  for (std::size_t i = 0; i < count; ++i) {
    const double error = responses[i] - predictors[i], slope = error * inverse, square = slope * error;
    values[i] = -half - 0.5 * square;
    slopes[i] = slope;
    curvatures[i] = -inverse;
    // The scale is the variance, not the standard deviation. For an error of 2 and a variance of
    // 4, square is 1, so this slope is 0: the variance already fits that row.
    scaleSlopes[i] = 0.5 * (square - 1) * inverse;
    scaleCurvatures[i] = (0.5 - square) * inverse * inverse;
    mixed[i] = -slope * inverse;
  }
}

}  // namespace

// Returns false before writing anything, so the caller can then take another way. A power link
// with power 0 is also refused, though it means the logarithm.
bool FindLikelihoods(const Family& family, const double* predictors, const double* responses,
                     std::size_t count, double scale, const RowLikelihoods& found) {
  if (family.kind == Family::kNormal && family.link.kind == Link::kIdentity) {
    return FindNormal(predictors, responses, count, scale, found), true;
  }
  if (family.link.kind != Link::kLog) return false;
  switch (family.kind) {
    case Family::kPoisson: return FindPoisson(predictors, responses, count, found), true;
    case Family::kExponential: return FindExponential(predictors, responses, count, found), true;
    case Family::kGamma: {
      double slope;
      std::int32_t status = 0;
      (void)zdigama(scale, &slope);
      const double logarithm = std::log(scale);
      const GammaTerms all{scale, scale * logarithm - zlgamma(scale), logarithm + 1 - slope,
                           1 / scale - ztigama(scale, &status)};
      return FindGamma(predictors, responses, count, all, found), true;
    }
    default: return false;
  }
}

ZOLT_CLONES void FindLogistic(const double* predictors, const double* events, const double* trials,
                              std::size_t count, double* __restrict values, double* __restrict slopes,
                              double* __restrict curvatures) {
  for (std::size_t i = 0; i < count; ++i) {
    const double eta = predictors[i], odds = ExpOf(-std::abs(eta));
    // Probabilities of the likely and the unlikely outcome.
    const double most = 1 / (1 + odds), least = odds * most;
    const double chance = eta > 0 ? most : least;
    const double others = eta > 0 ? trials[i] : 0;
    // For positive predictors, log(1 + exp(eta)) is replaced by eta + log(1 + exp(-eta)), which
    // can't overflow; hence the trials subtracted from the events. One event in one trial at eta =
    // 2 gives 0 * 2 - log(1.135) = -0.127.
    values[i] = (events[i] - others) * eta - trials[i] * LogOf1(odds);
    slopes[i] = events[i] - trials[i] * chance;
    // Multiplying both chances avoids 1 - chance, which would round to 0 for large predictors.
    curvatures[i] = -trials[i] * most * least;
  }
}

}  // namespace zolt
