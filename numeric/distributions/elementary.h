// Logarithms, exponentials and powers where the plain formula would lose digits or overflow.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT double zln1px(double x);                 // ln(1 + x)
ZOLT_EXPORT double zexpm1(double x);                 // e^x - 1
ZOLT_EXPORT double zlnSumOfExp(double a, double b);  // ln(e^a + e^b)

// x^y. Where it has no value the result is "." and the status 1 (too large), 2 (a negative base and an
// exponent that is no whole number below 2^53) or 3 (0 to an exponent of 0 or less); else the status is 0.
ZOLT_EXPORT double zpower(std::int32_t* status, double x, double y);
