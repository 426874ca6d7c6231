// The gamma distribution with scale 1.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Both tails and the density at x. Returns 0, or 1 for a negative argument, with tails of -2.
ZOLT_EXPORT std::int32_t zigamma(double x, double shape, double* lower, double* upper, double* density);

// The logarithm of the density; "." at 0 unless the shape is 1. Returns 1, and writes nothing, for a negative
// x or a shape that isn't positive.
ZOLT_EXPORT std::int32_t zldngam(double x, double shape, double* logDensity);

// Request and result of `zloggam`. Clear the record before filling it in. Fields named `unused` keep the
// layout compatible with other modules.
struct GammaDistRecord {
  // 1: the logarithms at x; 2: the density by `zldngam`; 4: x from prob; 8: from upperProb.
  std::int32_t flags;
  double prob;
  double x;
  double shape;
  double logCdf, logSdf, logPdf;
  double tol;  // has no effect on the precision, which is always full; raised to 8.9e-16
  double upperProb;
  double unused[6];
};
static_assert(sizeof(GammaDistRecord) == 120);

// Returns 0 or 1. If several of the requests 4, 8 and 1 are set, the first one counts. A quantile from `prob`
// requires a probability <= 1 - 1.05e-8; a failed one from `upperProb` sets x to ".".
ZOLT_EXPORT std::int32_t zloggam(GammaDistRecord* record);
