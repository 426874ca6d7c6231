// Numerical integration by the trapezoidal rule with successive halving of the step until two results agree.
// Finite ends of the interval are mapped to infinity by an exponential transformation, so that the terms
// vanish on both sides.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Request, state and result of `zhrdys`. Clear the record before filling it in. The integrand can access and
// modify it through its user data. Fields named `unused` keep the layout compatible with other modules.
//
// A scaled integral may be far outside the range of doubles: all values are multiplied by `base` to the power
// of `termExponent`. The integrand increases that exponent if necessary and divides its value accordingly.
struct QuadratureState {
  double unused1;
  double eps;  // tolerance: the last two results agree to its square root
  double unused2[3];
  double lower, upper;
  double unused3;
  double result;
  std::int32_t nLeft, nRight;  // number of terms on either side of the centre
  std::int32_t overflow;       // set by the integrand to give up
  std::int32_t strictEnds;     // fail if an end of the interval is reached before the terms are negligible
  // Initially a point where the integrand is large; then its position in the transformed variable.
  double centre;
  double step0;
  double step, offset;            // of the last pass
  std::int32_t maxLevels, level;  // number of halvings
  std::int32_t mode;              // interval: 1: all numbers; 2: from `lower` on; 3: `lower` to `upper`
  std::int32_t criterion;         // agreement: 0: relative, or absolute within eps; 1: relative
  double relChange;
  double base;
  double unused4;
  std::int32_t sumExponent, termExponent;  // start both at -2147483647
  std::int32_t scaled;
  void* userData;
  std::int32_t (*integrand)(void* userData, double x, double* value);  // returns 0 on success
  double unused5;
  std::int32_t maxTerms;       // at least 32767
  std::int32_t nearOneStop;    // a scaled integral of 1 needn't agree with the previous one
  std::int32_t toleranceMode;  // 1234567: results agree to eps^(3/4)
  std::int32_t hitEnd;         // whether an end was reached, at endAbscissa
  double endAbscissa, termBeforeEnd;
};
static_assert(sizeof(QuadratureState) == 232);

// Returns 0 with the integral, or 1.
ZOLT_EXPORT std::int32_t zhrdys(QuadratureState* state, double* integral);

// A single pass with the step `offset`, whose sum is stored in `result`. An adaptive pass includes all
// significant terms on either side and counts them; otherwise the counts and the centre are given.
ZOLT_EXPORT std::int32_t shaccum(std::int32_t adaptive, QuadratureState* state);
