// The chi-square distribution, central and noncentral.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// The p-value of a chi-square statistic: Pr(X > x). "." when x or df is negative or missing.
ZOLT_EXPORT double zpgx2(double x, std::int64_t df);
ZOLT_EXPORT double zpgx2f(double x, double df);
ZOLT_EXPORT double zpgx2DF1(double x);  // one degree of freedom; 1 for a negative x

// The x with Pr(X <= x) = p. Returns 1, and writes nothing, for arguments out of range. `zqc` goes up to
// p = 1 - 1e-13, `zqcl` up to 1 - 1.05e-8.
ZOLT_EXPORT std::int32_t zqc(double* quantile, double p, double df);
ZOLT_EXPORT std::int32_t zqcl(double* quantile, double p, double df);

// Pr(X <= x) and Pr(X > x) with noncentrality nc. Returns 1, with ".", for arguments out of range.
ZOLT_EXPORT std::int32_t zplbcnc(double x, double df, double nc, double* lower, double* upper);

// The logarithm of the density. Returns 1, and writes nothing, for arguments out of range.
ZOLT_EXPORT std::int32_t zldncnc(double x, double df, double nc, double* logDensity);

// Request and result of `zlogcnc`. Clear the record before filling it in. Fields named `unused` keep the
// layout compatible with other modules.
struct CncRecord {
  double p;
  double x;
  double df;
  double nc;
  double logP, logQ, logDensity;  // ln Pr(X <= x), ln Pr(X > x)
  double eps;                     // has no effect on the precision, which is always full; raised to 8.9e-16
  double q;
  std::int32_t unused1;
  std::int32_t request;  // 1: logP and logQ at x; 2: logDensity; 4: x from p; 8: x from q
  double unused2[6];
  std::int32_t haveMoments;
  double mean, sd;  // filled in with the first probability
  double unused3;
};
static_assert(sizeof(CncRecord) == 160);

// Returns 0 or 1. If several of the requests 8, 4 and 1 are set, the first one counts; 1 and 2 can be
// combined. A quantile from p requires p <= 1 - 1.05e-8; a failed one from q sets x to ".".
ZOLT_EXPORT std::int32_t zlogcnc(CncRecord* record);
