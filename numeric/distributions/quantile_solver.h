// Solves F(x) = p for distributions that other modules bring along.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Clear the record before filling it in.
struct QuantProblem {
  std::int32_t scale;     // a value is 0: a probability; 1: its logarithm; 2: the logarithm of the upper tail
  std::int32_t stepMode;  // steps go 1: in x; 2: in ln x
  std::int32_t status;    // 1: not found; 12345677: the target is missing or startX below lowerBound
  std::int32_t haveBracket;  // the target is in currentValue, and belowX and aboveX enclose the quantile
  double tolerance;          // of a value, relative; at least 1.05e-8
  double valueTolerance;     // of the logit between the steps
  double* value;             // holds the target at first, and then what `evaluate` leaves there
  double currentValue;
  double belowValue, aboveValue;
  double currentLogit, belowLogit, aboveLogit;
  double targetLogit;
  double target;
  double growFactor, shrinkFactor;  // above and below 1: they lead from startX to a bracket
  double belowX;                    // where the value is below the target: for scale 2 the larger x
  double x;                         // where `evaluate` is to look; the quantile in the end
  double aboveX;
  double startX;
  double lowerBound;
  void* context;
  bool converged;
  std::int32_t (*initialGuess)(QuantProblem* problem);  // may be null; sets startX and the factors
  std::int32_t (*evaluate)(QuantProblem* problem);      // both return 0 unless they fail
  bool bisect;                                          // try the middle of the bracket beside each step
};
static_assert(sizeof(QuantProblem) == 200);

// Returns 0 with the quantile in x, or 1.
ZOLT_EXPORT std::int32_t zquant(QuantProblem* problem);
