// The standard normal distribution, the error function and related functions. Missing arguments result in
// NaNs without a kind.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT double zferf(double x);
ZOLT_EXPORT double zferfc(double x);  // 1 - zferf(x); 0 if it is below 1e-309

ZOLT_EXPORT double zprbnrm(double x);  // Phi(x) = Pr(X <= x)
ZOLT_EXPORT double zprobit(double p);  // the inverse of zprbnrm, with finite values at 0 and 1

// ln Phi(x), ln(1 - Phi(x)) and the log density, precise far into both tails. Returns 0.
ZOLT_EXPORT std::int32_t zlognrm(double x, double* logLower, double* logUpper, double* logDensity);

// Mills' ratio: the upper tail divided by the density. Returns 0.
ZOLT_EXPORT std::int32_t zmillsr(double x, double* ratio);

// Phi(a) - Phi(b) without cancellation; h = a - b, which the caller may know more precisely.
ZOLT_EXPORT double DiffNormal(double a, double b, double h);

// Pr(X <= x) of the inverse Gaussian distribution with mean 1.
ZOLT_EXPORT double zprbigs(double x, double shape);
