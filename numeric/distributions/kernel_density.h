// Density estimates on an equally spaced grid: `zkerset` sorts the values into it and transforms what it
// finds, `zkerfit` smooths that with a kernel, as often as wanted, and `zkermod` keeps the estimate within
// bounds.
//
// The grid has a power of two of points, lo + j (hi - lo) / points, from 8 on; hi is lo again, a period
// later.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// `multipliers` and `weights`, each of which may be null, scale the mass of a value; only the weights count
// in the total. A value's mass goes to its two neighbours, and that beyond the last point is lost. `grid`,
// unless null, gets the points. `transform` gets the real parts of the frequencies 0 to points / 2, then the
// imaginary parts of those between. Returns 0; 1 for a wrong number of points; 2 for a missing value or one
// outside the interval.
ZOLT_EXPORT std::int32_t zkerset(const double* data, const double* multipliers, const double* weights,
                                 std::int64_t n, double* grid, double* transform, double lo, double hi,
                                 std::int64_t points);

// The kernel is 1: normal, with standard deviation h; 2: triangular, or 3: Epanechnikov's, both reaching as
// far as h; any other one makes the density flat. Negative ripples become 0 unless they are kept. Returns 0;
// 1 for a wrong number of points; 2 for an interval too short; 3 for an h that isn't positive.
ZOLT_EXPORT std::int32_t zkerfit(std::int32_t kernel, std::int32_t keepNegative, const double* transform,
                                 double* density, std::int64_t points, double h, double lo, double hi);

// Folds what lies below the bound a, and above b, back inside. A missing bound is none. Returns 1, and
// changes nothing, when the folded parts would pass the other bound.
ZOLT_EXPORT std::int32_t zkermod(std::int32_t kernel, const double* grid, double* density,
                                 std::int64_t points, double h, double dataMin, double dataMax, double a,
                                 double b);
