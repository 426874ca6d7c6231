// The F distribution, central and noncentral, and Student's t.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// The p-value of an F statistic with ndf and ddf degrees of freedom: Pr(X > F). A t test is F = t^2 with one
// numerator degree of freedom. -1 where F is negative or a df isn't positive, -2 where one of them is
// missing.
ZOLT_EXPORT double zprbf(double f, double ndf, double ddf);

// The same, with "." for every failure, which returns -1 or -2, and for an infinite F, which returns 0.
ZOLT_EXPORT std::int32_t zprbfNew(double* prob, double f, double ndf, double ddf);

// The t with Pr(T <= t) = p. Returns 1 for arguments out of range, and writes nothing, or for a t beyond
// 1e150, and leaves 0.
ZOLT_EXPORT std::int32_t zqt(double* t, double p, double df);

// Pr(X <= x) with noncentrality nc. Returns 1, with 0, for arguments out of range.
ZOLT_EXPORT std::int32_t zplbfnc(double x, double ndf, double ddf, double nc, double* lower);

// The logarithm of the density; "." at 0 unless ndf is 2. Returns 1, and writes nothing, for arguments out of
// range.
ZOLT_EXPORT std::int32_t zldnfnc(double x, double ndf, double ddf, double nc, double* logDensity);

// ln Pr(X <= F) and ln Pr(X > F) for degrees of freedom of any size. Returns 1234567 for arguments out of
// range.
ZOLT_EXPORT std::int32_t zlogFNCApproxLarge(double f, double ndf, double ddf, double nc, double* logP,
                                            double* logQ);

// Request and result of `zlogfnc`. Clear the record before filling it in. Fields named `unused` keep the
// layout compatible with other modules.
struct FncRecord {
  double x;
  double ndf, ddf;  // above 2^-10 and up to 2^53
  double nc;
  double logP, logQ, logDensity;  // ln Pr(X <= x), ln Pr(X > x)
  double eps;                     // has no effect on the precision, which is always full; raised to 8.9e-16
  double q;
  std::int32_t unused1;
  std::int32_t request;  // 1: logP and logQ at x; 2: logDensity; 4: x from p; 8: x from q
  double unused2[8];
  double p;
  double unused3;
  std::int32_t haveMoments;  // 0 computes the moments with each probability
  double mean, sd;           // "." if they don't exist
  double unused4[2];
};
static_assert(sizeof(FncRecord) == 200);

// Returns 0 or 1. If several of the requests 8, 4 and 1 are set, the first one counts; 1 and 2 can be
// combined. A quantile from p requires p <= 1 - 1.05e-8; a failed one from q sets x to ".".
ZOLT_EXPORT std::int32_t zlogfnc(FncRecord* record);
