// The gamma distribution with scale 1.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Both tails and the density at x. Returns 0, or 1 for a negative argument, with tails of -2.
ZOLT_EXPORT std::int32_t zigamma(double x, double shape, double* lower, double* upper, double* density);

// The logarithm of the density; "." at 0 unless the shape is 1. Returns 1, and writes nothing, for a negative
// x or a shape that isn't positive.
ZOLT_EXPORT std::int32_t zldngam(double x, double shape, double* logDensity);

// What `zloggam` is to do, and its answer. Clear the record before filling it in. Fields named `unused` keep
// its layout, which other modules know.
struct GammaDistRecord {
  std::int32_t
      flags;  // 1: the logarithms at x; 2: the density by `zldngam`; 4: x from prob; 8: from upperProb
  double prob;
  double x;
  double shape;
  double logCdf, logSdf, logPdf;
  double tol;  // results are exact to the last digits whatever it says; raised to 8.9e-16
  double upperProb;
  double unused[6];
};
static_assert(sizeof(GammaDistRecord) == 120);

// Returns 0 or 1. A quantile from `prob` needs a probability up to 1 - 1.05e-8; one from `upperProb` leaves
// "." when it fails. Requests 4, 8 and 1 precede each other in this order.
ZOLT_EXPORT std::int32_t zloggam(GammaDistRecord* record);
