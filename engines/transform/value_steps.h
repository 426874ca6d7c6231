// Elementary transformations of numbers, applied one after the other:
//
//   const ValueSteps steps{{ValueStep::Winsor, 2.5, 6.5}, {ValueStep::Standardize, mean, deviation}};
//   ApplySteps(steps, values);
// Statistics, new tables and generated programs use the same steps, so that their results agree. Missing
// values keep their kind, except in imputation.
#pragma once

#include <span>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

struct ValueStep {
  enum Kind {
    Impute,  // a: replaces missing values
    Trim,    // a, b: values outside become missing
    Winsor,  // a, b: values outside become the nearer bound
    // Functions. The result is missing if it is undefined or not meaningful.
    Center,       // a: new origin
    Standardize,  // a: new origin; b: new unit
    Range,        // a, b: range that is mapped to c and d
    Power,        // a: exponent
    Exp,
    Sqrt,
    Log,  // a: base; kNaturalBase for e
    Inverse,
    ArcSin,  // of the square root
    Sinh,
    Cosh,
    Tanh,
    Abs,
    BoxCox,  // a: exponent; 0 for the logarithm
  };
  static constexpr double kNaturalBase = -1;

  Kind kind;
  double a = kMissing, b = kMissing, c = kMissing, d = kMissing;
  // Whether functions accept any positive argument or unit. Otherwise tiny ones have missing results.
  bool acceptsTiny = false;

  void Apply(std::span<double> values) const;
  // Returns whether the step is monotone and doesn't make values missing.
  bool KeepsOrder() const;

 private:
  double Least(double usual) const { return acceptsTiny ? 0 : usual; }
  double LeastDivisor() const;
  bool HasUnit() const;
};

using ValueSteps = std::vector<ValueStep>;

inline void ApplySteps(const ValueSteps& steps, std::span<double> values) {
  for (const ValueStep& step : steps) step.Apply(values);
}

}  // namespace zolt
