#include "engines/transform/value_steps.h"

#include <cmath>
#include <limits>

#include "numeric/distributions/elementary.h"

namespace zolt {
namespace {

constexpr double kLargest = std::numeric_limits<double>::max();
constexpr double kLargestExponent = 709.782712893384;
constexpr double kNothing = 2.220446049250313e-12;        // smaller scales, bases and logarithms' values
constexpr double kHalfRounding = 1.110223024625157e-16;   // smaller ranges and divisors
constexpr double kRoundingOfOne = 2.220446049250313e-16;  // smaller logarithms of bases

// Without a look at what is missing, so that this runs on vectors. Infinities have no function either.
template <typename Function>
void Map(std::span<double> values, Function function) {
  for (double& x : values) {
    const double result = function(x);
    x = std::abs(x) < kLargest ? result : x;
  }
}

double Power(double x, double exponent) {
  std::int32_t status;
  const double power = zpower(&status, x, exponent);
  return status == 0 ? power : kMissing;
}

void TakeLogarithms(std::span<double> values, double base) {
  const bool isNatural = base == ValueStep::kNaturalBase;
  const double unit = isNatural ? 1 : base >= kNothing ? std::log(base) : 0;
  const bool isBase = std::abs(unit) > kRoundingOfOne;
  Map(values, [=](double x) { return isBase && x >= kNothing ? std::log(x) / unit : kMissing; });
}

}  // namespace

bool ValueStep::KeepsOrder() const {
  switch (kind) {
    case Winsor: return true;
    case Center: return !IsMissing(a);
    case Standardize: return !IsMissing(a) && b > kNothing;
    case Range: return b - a > kHalfRounding && d >= c;
    default: return false;
  }
}

void ValueStep::Apply(std::span<double> values) const {
  const double low = a, high = b;
  switch (kind) {
    case Impute:
      for (double& x : values) x = IsMissing(x) ? low : x;
      return;
    case Trim:
      for (double& x : values) x = x < low || x > high ? kMissing : x;
      return;
    case Winsor:
      for (double& x : values) x = x < low ? low : x > high ? high : x;
      return;
    case Center: return Map(values, [=](double x) { return IsMissing(low) ? kMissing : x - low; });
    case Standardize: {
      const bool hasScale = !IsMissing(low) && high > kNothing;
      return Map(values, [=](double x) { return hasScale ? (x - low) / high : kMissing; });
    }
    case Range: {
      const double range = high - low, factor = (d - c) / range, first = c;
      const bool hasRange = range > kHalfRounding;
      return Map(values, [=](double x) { return hasRange ? first + factor * (x - low) : kMissing; });
    }
    case Power: return Map(values, [=](double x) { return zolt::Power(x, low); });
    case Exp:
      return Map(values, [](double x) {
        return x > kLargestExponent ? kMissing : x < -kLargestExponent ? 0 : std::exp(x);
      });
    case Sqrt: return Map(values, [](double x) { return x < 0 ? kMissing : std::sqrt(x); });
    case Log: return TakeLogarithms(values, low);
    case Inverse: return Map(values, [](double x) { return std::abs(x) > kHalfRounding ? 1 / x : kMissing; });
    case ArcSin:
      return Map(values, [](double x) { return x < 0 || x > 1 ? kMissing : std::asin(std::sqrt(x)); });
    case Sinh:
      return Map(values, [](double x) { return std::abs(x) > kLargestExponent ? kMissing : std::sinh(x); });
    case Cosh:
      return Map(values, [](double x) { return std::abs(x) > kLargestExponent ? kMissing : std::cosh(x); });
    case Tanh: return Map(values, [](double x) { return std::tanh(x); });
    case Abs: return Map(values, [](double x) { return std::abs(x); });
    case BoxCox:
      if (std::abs(low) < kNothing) return TakeLogarithms(values, kNaturalBase);
      return Map(values, [=](double x) {
        const double power = zolt::Power(x, low);
        return IsMissing(power) ? kMissing : (power - 1) / low;
      });
  }
}

}  // namespace zolt
