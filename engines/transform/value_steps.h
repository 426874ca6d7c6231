// What happens to the values of a column before they are put into bins, as a short row of steps:
//
//   const ValueSteps steps{{ValueStep::Winsor, 2.5, 6.5}, {ValueStep::Standardize, mean, deviation}};
//   ApplySteps(steps, values);
//
// Statistics, new tables and programs read the same steps, so that all agree. A missing value keeps its kind
// through all of them but imputation.
#pragma once

#include <span>
#include <vector>

#include "host/api/missing.h"

namespace zolt {

struct ValueStep {
  enum Kind {
    Impute,  // a: what missing values become
    Trim,    // a, b: beyond these values are missing
    Winsor,  // a, b: beyond these values become the nearer one
    // Functions. Where one has no value, or only one without meaning, the result is missing.
    Center,       // a: the new 0
    Standardize,  // a: the new 0; b: the new unit
    Range,        // a, b: what becomes c and d
    Power,        // a: the exponent
    Exp,
    Sqrt,
    Log,  // a: the base; kNaturalBase for e
    Inverse,
    ArcSin,  // of the root
    Sinh,
    Cosh,
    Tanh,
    Abs,
    BoxCox,  // a: the exponent; 0 for the logarithm
  };
  static constexpr double kNaturalBase = -1;

  Kind kind;
  double a = kMissing, b = kMissing, c = kMissing, d = kMissing;

  void Apply(std::span<double> values) const;
  // Whether larger values stay at least as large, and none goes.
  bool KeepsOrder() const;
};

using ValueSteps = std::vector<ValueStep>;

inline void ApplySteps(const ValueSteps& steps, std::span<double> values) {
  for (const ValueStep& step : steps) step.Apply(values);
}

}  // namespace zolt
