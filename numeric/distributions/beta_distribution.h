// The beta distribution.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Pr(X <= x) and the density at x. Returns 0; 1, writing nothing, for a shape above 2^53; -1 for other
// arguments out of range, with a probability of -1.
ZOLT_EXPORT std::int32_t zibeta(double x, double a, double b, double* prob, double* density);

// The logarithm of the density; "." at an end where the density is 0 or infinite. Returns 1, and writes
// nothing, for arguments out of range.
ZOLT_EXPORT std::int32_t zldnbet(double x, double a, double b, double* logDensity);

// The x with Pr(X <= x) = p. Returns 1, with x = -1, where there is none.
ZOLT_EXPORT std::int32_t zprobin(double* x, double p, double a, double b);

// Request and result of `zlogbet`. Clear the record before filling it in. Fields named `unused` keep the
// layout compatible with other modules.
struct BetaDistRecord {
  std::int32_t flags;  // 1, or 0: the logarithms at x; 2: logPdf alone; 4: x from prob; 8: x from upperProb
  double x;
  double a, b;
  double logCdf, logSdf, logPdf;
  double tol;  // has no effect on the precision, which is always full; raised to 5.6e-16
  double unused1[7];
  double prob;
  std::int32_t unused2[3];
  std::int32_t momentsSet;  // clear it when the shapes change
  double mean, sd;
  double unused3[3];
  double upperProb;
  double unused4[8];
};
static_assert(sizeof(BetaDistRecord) == 256);

// Returns 0 or 1. If several of the requests 1, 8, 4 and 2 are set, the first one counts. Quantiles closer to
// 0 than 2.2e-293 or to 1 than 1.1e-13 are failures.
ZOLT_EXPORT std::int32_t zlogbet(BetaDistRecord* record);
