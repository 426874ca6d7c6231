/*
 * Evaluates activation functions of network layers in place, their derivatives, and the errors of
 * outputs. A layer is stored node by node: the values of one node for all rows are contiguous, and
 * the next node begins `stride` elements further on. Activate turns a layer into outputs,
 * SumErrors compares outputs with targets and can store derivatives, and MultiplyBySlopes carries
 * such derivatives back through the activation. The latter calculates slopes from outputs, so it
 * needs the layer as Activate left it. The exponential, logistic, hyperbolic tangent and softmax
 * functions share one approximation of e^x.
 */
#include "numeric/networks/activations.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "host/api/clones.h"

namespace zolt {
namespace {

// Takes the place of a gamma target that isn't positive, which keeps the logarithm finite.
constexpr double kTiny = 0x1p-53;

// e^x as a fraction, which avoids another division.
struct Power {
  double above, below;
};

// Converts values to limited exponents. A separate loop, since within other loops the compiler would evaluate
// both limits for each value.
inline void ScaleAndLimit(double factor, double* x, std::size_t count) {
  // A NaN passes both limits unchanged, because it is the first argument of max and min and
  // comparisons with it are false.
  for (std::size_t i = 0; i < count; ++i)
    x[i] = std::min(std::max(factor * x[i], kLeastExponent), kMostExponent);
}

// 2^n e^2h with |h| < ln(2)/4, for which a rational function approximates tanh h with full precision.
inline Power Exp(double x) {
  constexpr double kShift = 0x1.8p52;  // its last bits contain the integer part of the sum
  constexpr double kHalfHigh = 0x1.62e42fefap-2, kHalfLow = 0x1.cf79abc9e3b3ap-41;  // of ln(2)
  // Adding kShift rounds x / ln(2) to an integer, and subtracting it again yields n. For x = 1, n
  // is 1 and h is 0.5 - 0.3466 = 0.1534, so the result is 2 e^0.3069 = 2.718. This depends on
  // strict evaluation order: simplifying the sum and difference algebraically would remove the
  // rounding.
  const double shifted = x * 0x1.71547652b82fep0 + kShift, n = shifted - kShift;
  // ln(2)/2 is split because its high part has so few bits that n times it is exact; the low part
  // then restores the precision lost by the split.
  const double h = (x / 2 - n * kHalfHigh) - n * kHalfLow, u = h * h;
  // `sine` / `cosine` approximates tanh h, and (1 + tanh h) / (1 - tanh h) = e^2h. Thus the sum
  // and the difference of the two are the numerator and denominator of the result.
  const double sine = h * ((u * (1 / 495.0) + 4 / 33.0) * u + 1);
  const double cosine = ((u * (1 / 10395.0) + 2 / 99.0) * u + 5 / 11.0) * u + 1;
  // Builds 2^n directly from its bits: adds the exponent bias to n in the last bits and shifts the
  // sum into the exponent field, which discards the higher bits. This requires n from -1022 to
  // 1023, so callers limit x first.
  const std::uint64_t power = (std::bit_cast<std::uint64_t>(shifted) + 1023) << 52;
  return {(cosine + sine) * std::bit_cast<double>(power), cosine - sine};
}

ZOLT_CLONES void Logistic(double* x, std::size_t count) {
  ScaleAndLimit(-1, x, count);
  for (std::size_t i = 0; i < count; ++i) {
    const Power power = Exp(x[i]);
    // With the fraction for e^-x, 1 / (1 + e^-x) becomes this single division. For x = 0 both
    // parts are 1, which gives 0.5.
    x[i] = power.below / (power.below + power.above);
  }
}
// Hyperbolic tangent.
ZOLT_CLONES void Tangent(double* x, std::size_t count) {
  ScaleAndLimit(2, x, count);
  for (std::size_t i = 0; i < count; ++i) {
    const Power power = Exp(x[i]);
    // This is (e^2x - 1) / (e^2x + 1), with both sides multiplied by the denominator of the
    // fraction.
    x[i] = (power.above - power.below) / (power.above + power.below);
  }
}

// Results for larger exponents are limited to this value.
void Exponential(double* x, std::size_t count) {
  const auto isTooLarge = [](double each) { return each > kMostExponent; };
  std::replace_if(x, x + count, isTooLarge, std::log(kMostExponent));
  ExpMany(x, count);
}

// Divides each row by its sum.
void Normalize(double* layer, std::size_t nodes, std::size_t stride, std::size_t rows) {
  // One sum per row, so `rows` must not exceed kMost. Adding up node by node reads memory
  // contiguously, although the values of a row are `stride` apart.
  double sums[NetworkRows::kMost] = {};
  for (std::size_t node = 0; node < nodes; ++node) {
    for (std::size_t i = 0; i < rows; ++i) sums[i] += layer[node * stride + i];
  }
  for (std::size_t node = 0; node < nodes; ++node) {
    for (std::size_t i = 0; i < rows; ++i) layer[node * stride + i] /= sums[i];
  }
}

// The error of an output, and its derivative by the output.
struct Error {
  double value, slope;
};

// Beyond these limits errors are continued linearly.
constexpr double kLeast = 1e-10, kMost = 0.9999999999;

// The deviance 2(q - 1 - log q), where q is the target divided by the output. Target 2 and output
// 1 give 0.614 with slope -2. The last term is 0 unless the output is below kLeast; there it
// follows the tangent.
Error GammaError(double target, double value) {
  const double v = std::max(value, kLeast), q = target > 0 ? target / v : kTiny / v;
  const double slope = (2 - 2 * q) / v;
  return {2 * (q - 1 - std::log(q)) + (value - v) * slope, slope};
}

// The deviance 2(t log(t/v) - t + v). A target that isn't positive counts as 0, for which the
// logarithmic term vanishes, leaving 2v with slope 2.
Error PoissonError(double target, double value) {
  const double v = std::max(value, kLeast), slope = 2 * (1 - std::max(target, 0.0) / v);
  const double ratio = target > 0 ? target * std::log(target / v) - target : 0;
  return {2 * (ratio + v) + (value - v) * slope, slope};
}

// The deviance as a function of the predicted probability of the correct class.
Error DevianceError(double probability) {
  if (probability > kMost) return {-2 * std::log(kMost), -2 / kMost};
  if (probability > kLeast) return {-2 * std::log(probability), -2 / probability};
  return {-2 * std::log(kLeast) + std::max(-kLeast - probability, 0.0) * 2 / kLeast, -2 / kLeast};
}
// The target is only a class: positive or not. In the second case the correct class has
// probability 1 - value, so the derivative by the output changes its sign. Output 0.2 with target
// 0 gives 0.446 and slope 2.5.
Error DevianceError(double target, double value) {
  if (target > 0) return DevianceError(value);
  const Error error = DevianceError(1 - value);
  return {error.value, -error.slope};
}

// Sums up the weighted errors of an output.
template <typename ErrorOf>
double Sum(ErrorOf errorOf, const double* targets, const double* values, const double* weights,
           double* deltas, std::size_t rows) {
  double sum = 0;
  for (std::size_t i = 0; i < rows; ++i) {
    const Error error = errorOf(targets[i], values[i]);
    sum += weights[i] * error.value;
    // Derivatives are weighted like the errors and overwrite the previous content; a null pointer
    // requests just the sum.
    if (deltas) deltas[i] = weights[i] * error.slope;
  }
  return sum;
}

Error NormalError(double target, double value) {
  constexpr double kLargest = 1.3407807929942597e+152;  // squares of larger numbers are infinite
  double difference = target - value;
  // The replacement keeps the sign, also for an infinite difference, and its square of about
  // 1.8e298 leaves room for adding other errors.
  if (std::abs(difference) >= kLargest) difference = std::copysign(kLargest / 1000, difference);
  return {difference * difference / 2, -difference};
}

}  // namespace

ZOLT_CLONES void ExpMany(double* x, std::size_t count) {
  ScaleAndLimit(1, x, count);
  for (std::size_t i = 0; i < count; ++i) {
    const Power power = Exp(x[i]);
    x[i] = power.above / power.below;
  }
}

// Elements between `rows` and `stride` aren't touched.
void Activate(Activation activation, double* layer, std::size_t nodes, std::size_t stride, std::size_t rows) {
  if (activation == Activation::Identity) return;
  for (std::size_t node = 0; node < nodes; ++node) {
    double* const x = layer + node * stride;
    switch (activation) {
      case Activation::Identity: break;
      case Activation::Logistic: Logistic(x, rows); break;
      case Activation::Exponential: Exponential(x, rows); break;
      case Activation::Sine:
        std::transform(x, x + rows, x, [](double each) { return std::sin(each); });
        break;
      case Activation::Tangent: Tangent(x, rows); break;
      case Activation::Softmax: ExpMany(x, rows); break;
    }
  }
  // Has to wait for the exponentials of all nodes, since each output depends on the whole row.
  if (activation == Activation::Softmax) Normalize(layer, nodes, stride, rows);
}

ZOLT_CLONES void MultiplyBySlopes(Activation activation, const double* layer, const double* cosines,
                                  double* deltas, std::size_t nodes, std::size_t stride, std::size_t rows) {
  double sums[NetworkRows::kMost] = {};
  if (activation == Activation::Softmax) {
    for (std::size_t node = 0; node < nodes; ++node) {
      // The products must be summed before the loop below overwrites the derivatives: every node
      // needs the original ones of all nodes.
      const double *v = layer + node * stride, *d = deltas + node * stride;
      for (std::size_t i = 0; i < rows; ++i) sums[i] += v[i] * d[i];
    }
  }
  for (std::size_t node = 0; node < nodes; ++node) {
    const double* const v = layer + node * stride;
    double* const d = deltas + node * stride;
    switch (activation) {
      case Activation::Identity: return;
      case Activation::Logistic:
        // The slope follows from the output alone, here v(1 - v), so the inputs needn't be kept.
        // The sine is different: its output doesn't reveal the sign of the cosine, so the caller
        // provides the cosines.
        for (std::size_t i = 0; i < rows; ++i) d[i] *= v[i] * (1 - v[i]);
        break;
      case Activation::Exponential:
        for (std::size_t i = 0; i < rows; ++i) d[i] *= v[i];
        break;
      case Activation::Sine:
        for (std::size_t i = 0; i < rows; ++i) d[i] *= cosines[node * stride + i];
        break;
      case Activation::Tangent:
        for (std::size_t i = 0; i < rows; ++i) d[i] *= 1 - v[i] * v[i];
        break;
      case Activation::Softmax:
        // Outputs 0.5 and 0.5 with derivatives 1 and 0 have the sum 0.5, which results in 0.25 and
        // -0.25.
        for (std::size_t i = 0; i < rows; ++i) d[i] = v[i] * (d[i] - sums[i]);
        break;
    }
  }
}

double SumErrors(ErrorFunction error, const double* targets, const double* values, const double* weights,
                 double* deltas, std::size_t rows) {
  const auto sum = [&](auto errorOf) { return Sum(errorOf, targets, values, weights, deltas, rows); };
  switch (error) {
    case ErrorFunction::Gamma: return sum(GammaError);
    case ErrorFunction::Normal: return sum(NormalError);
    case ErrorFunction::Poisson: return sum(PoissonError);
    case ErrorFunction::Deviance:
    case ErrorFunction::SameDeviance: break;
  }
  // Both deviance functions end up here. The lambda is needed because DevianceError is overloaded,
  // so its name alone can't determine the template argument.
  return sum([](double target, double value) { return DevianceError(target, value); });
}

}  // namespace zolt
