// Solves F(x) = p for distributions provided by other modules.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Request, state and result of `zquant`. Clear the record before filling it in.
struct QuantProblem {
  std::int32_t scale;     // values are 0: probabilities; 1: their logarithms; 2: logarithms of the upper tail
  std::int32_t stepMode;  // steps in 1: x; 2: ln x
  std::int32_t status;    // 1: not found; 12345677: the target is missing or startX is below lowerBound
  std::int32_t haveBracket;  // the target is in currentValue, and the quantile is between belowX and aboveX
  double tolerance;          // relative tolerance of values; at least 1.05e-8
  double valueTolerance;     // tolerance of the logit between steps
  double* value;             // initially the target; then the result of `evaluate`
  double currentValue;
  double belowValue, aboveValue;
  double currentLogit, belowLogit, aboveLogit;
  double targetLogit;
  double target;
  double growFactor, shrinkFactor;  // above and below 1: factors for finding a bracket from startX
  double belowX;                    // where the value is below the target: the larger x for scale 2
  double x;                         // argument of `evaluate`; finally the quantile
  double aboveX;
  double startX;
  double lowerBound;
  void* context;
  bool converged;
  std::int32_t (*initialGuess)(QuantProblem* problem);  // may be null; sets startX and the factors
  std::int32_t (*evaluate)(QuantProblem* problem);      // both return 0 on success
  bool bisect;                                          // also tries the middle of the bracket in each step
};
static_assert(sizeof(QuantProblem) == 200);

// Returns 0 with the quantile in x, or 1.
ZOLT_EXPORT std::int32_t zquant(QuantProblem* problem);
