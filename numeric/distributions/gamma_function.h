// The log-gamma function and its derivatives, and the log-beta function.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT double zlgamma(double x);           // ln Gamma(x); -99 for x <= 0
ZOLT_EXPORT double zlbeta(double a, double b);  // ln B(a, b); 99 unless both are positive

// The remainder of Stirling's formula: ln Gamma(x) - ((x - 1/2) ln x - x + ln sqrt(2 pi)), for x >= 10.
ZOLT_EXPORT double zlgbern(double x);

// The multivariate gamma and beta functions, for symmetric positive definite matrices of `order` rows. Return
// 0, or 1 for arguments outside the domain; then `zlgammaMV` sets the result to "." and `zlbetaMV` doesn't
// change it.
ZOLT_EXPORT std::int32_t zlgammaMV(double a, std::int32_t order, double* result);
ZOLT_EXPORT std::int32_t zlbetaMV(double a, double b, std::int32_t order, double* result);

// psi(x), the derivative of ln Gamma. At the poles, 0, -1, -2, ..., "." and 1; else 0.
ZOLT_EXPORT std::int32_t zdigama(double x, double* result);
// psi(x) - psi(y), without cancellation. At a pole 0 and 1.
ZOLT_EXPORT std::int32_t zdigamadiff(double x, double y, double* result);
// psi'(x). At the poles -1e35 with status 1.
ZOLT_EXPORT double ztigama(double x, std::int32_t* status);
