// Integrals by the trapezoidal rule, whose step is halved until two results agree. An end of the interval is
// sent to infinity by an exponential, so that the terms die out on both sides.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Clear the record before filling it in. The integrand may read and change it through its user data. Fields
// named `unused` keep the layout that other modules know.
//
// A scaled integral may lie far outside the range of a double: every value stands for itself times `base` to
// the power of `termExponent`. An integrand raises that exponent when its value needs it, and divides by the
// power.
struct QuadratureState {
  double unused1;
  double eps;  // tolerance: the last two results agree to its root
  double unused2[3];
  double lower, upper;
  double unused3;
  double result;
  std::int32_t nLeft, nRight;  // the terms on either side of the centre
  std::int32_t overflow;       // the integrand may set it to give up
  std::int32_t strictEnds;     // fail when an end of the interval is reached before the terms are negligible
  double centre;               // where the integrand is large; then where that is in the transformed variable
  double step0;
  double step, offset;            // of the last pass
  std::int32_t maxLevels, level;  // halvings of the step
  std::int32_t mode;              // the interval is 1: all numbers; 2: from `lower` on; 3: `lower` to `upper`
  std::int32_t criterion;         // results agree 0: relatively, or within eps; 1: relatively
  double relChange;
  double base;
  double unused4;
  std::int32_t sumExponent, termExponent;  // start both at -2147483647
  std::int32_t scaled;
  void* userData;
  std::int32_t (*integrand)(void* userData, double x, double* value);  // returns 0 unless it fails
  double unused5;
  std::int32_t maxTerms;       // at least 32767
  std::int32_t nearOneStop;    // a scaled integral of 1 needn't agree with the one before
  std::int32_t toleranceMode;  // 1234567: results agree to eps^(3/4)
  std::int32_t hitEnd;         // an end was reached, at this abscissa
  double endAbscissa, termBeforeEnd;
};
static_assert(sizeof(QuadratureState) == 232);

// Returns 0 with the integral, or 1.
ZOLT_EXPORT std::int32_t zhrdys(QuadratureState* state, double* integral);

// One pass with the step `offset`, whose sum is left in `result`. An adaptive one goes as far on either side
// as the terms matter, and counts them; another one takes the counts, and the centre, as they are.
ZOLT_EXPORT std::int32_t shaccum(std::int32_t adaptive, QuadratureState* state);
