#include "engines/transform/value_steps.h"

#include <cmath>

#include "engines/transform/tolerances.h"
#include "numeric/distributions/elementary.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// Without branches for missing values, so that the loop is vectorized. Leaves infinities unchanged, too.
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

void TakeLogarithms(std::span<double> values, double base, double least) {
  const bool isNatural = base == ValueStep::kNaturalBase;
  const double unit = isNatural ? 1 : base > 0 && base >= least ? std::log(base) : 0;
  const bool isBase = std::abs(unit) > kRoundingOfOne;
  Map(values, [=](double x) { return isBase && x > 0 && x >= least ? std::log(x) / unit : kMissing; });
}

}  // namespace

// The reciprocal of any larger number is finite.
double ValueStep::LeastDivisor() const { return acceptsTiny ? 1 / kLargest : kRounding; }

bool ValueStep::HasUnit() const {
  return kind == Range ? b - a > LeastDivisor() : !IsMissing(a) && b > Least(kNegligible);
}

bool ValueStep::KeepsOrder() const {
  switch (kind) {
    case Winsor: return true;
    case Center: return !IsMissing(a);
    case Standardize: return HasUnit();
    case Range: return HasUnit() && d >= c;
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
      const bool hasScale = HasUnit();
      return Map(values, [=](double x) { return hasScale ? (x - low) / high : kMissing; });
    }
    case Range: {
      const double range = high - low, factor = (d - c) / range, first = c;
      const bool hasRange = HasUnit();
      return Map(values, [=](double x) { return hasRange ? first + factor * (x - low) : kMissing; });
    }
    case Power: return Map(values, [=](double x) { return zolt::Power(x, low); });
    case Exp:
      return Map(values, [](double x) {
        return x > kLargestLog ? kMissing : x < -kLargestLog ? 0 : std::exp(x);
      });
    case Sqrt: return Map(values, [](double x) { return x < 0 ? kMissing : std::sqrt(x); });
    case Log: return TakeLogarithms(values, low, Least(kNegligible));
    case Inverse: {
      const double least = LeastDivisor();
      return Map(values, [=](double x) { return std::abs(x) > least ? 1 / x : kMissing; });
    }
    case ArcSin:
      return Map(values, [](double x) { return x < 0 || x > 1 ? kMissing : std::asin(std::sqrt(x)); });
    case Sinh:
      return Map(values, [](double x) { return std::abs(x) > kLargestLog ? kMissing : std::sinh(x); });
    case Cosh:
      return Map(values, [](double x) { return std::abs(x) > kLargestLog ? kMissing : std::cosh(x); });
    case Tanh: return Map(values, [](double x) { return std::tanh(x); });
    case Abs: return Map(values, [](double x) { return std::abs(x); });
    case BoxCox:
      if (std::abs(low) < kNegligible) return TakeLogarithms(values, kNaturalBase, Least(kNegligible));
      return Map(values, [=](double x) {
        const double power = zolt::Power(x, low);
        return IsMissing(power) ? kMissing : (power - 1) / low;
      });
  }
}

}  // namespace zolt
