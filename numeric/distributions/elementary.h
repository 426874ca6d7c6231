// Logarithms, exponentials and powers without loss of precision or overflow.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT double zln1px(double x);                 // ln(1 + x)
ZOLT_EXPORT double zexpm1(double x);                 // e^x - 1
ZOLT_EXPORT double zlnSumOfExp(double a, double b);  // ln(e^a + e^b)

// x^y. Returns the status 0, or "." with the status 1 (too large), 2 (negative base and an exponent that
// isn't an integer below 2^53) or 3 (base 0 with an exponent <= 0).
ZOLT_EXPORT double zpower(std::int32_t* status, double x, double y);
