// The standard normal distribution, the error function and close relatives. Missing arguments give NaNs
// without a kind.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT double zferf(double x);
ZOLT_EXPORT double zferfc(double x);  // 1 - zferf(x); 0 where it would pass below 1e-309

ZOLT_EXPORT double zprbnrm(double x);  // Phi(x) = Pr(X <= x)
ZOLT_EXPORT double zprobit(double p);  // its inverse, with finite values at 0 and 1

// ln Phi(x), ln(1 - Phi(x)) and the logarithm of the density, far into both tails. Returns 0.
ZOLT_EXPORT std::int32_t zlognrm(double x, double* logLower, double* logUpper, double* logDensity);

// Mills' ratio: the upper tail over the density. Returns 0.
ZOLT_EXPORT std::int32_t zmillsr(double x, double* ratio);

// Phi(a) - Phi(b) without cancellation; h is a - b, which the caller may know to more digits.
ZOLT_EXPORT double DiffNormal(double a, double b, double h);

// Pr(X <= x) of the inverse Gaussian distribution with mean 1.
ZOLT_EXPORT double zprbigs(double x, double shape);
