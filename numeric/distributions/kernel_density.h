// Kernel density estimates on an equidistant grid: `zkerset` bins the values and computes the Fourier
// transform, `zkerfit` smooths it with a kernel and can be called repeatedly, and `zkermod` reflects the
// estimate at bounds.
//
// The number of grid points is a power of two, at least 8: point j is lo + j (hi - lo) / points. The grid is
// periodic, so hi is equivalent to lo.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// `multipliers` and `weights`, each of which may be null, scale the mass of a value; only the weights
// contribute to the total mass. The mass is distributed over the two neighbouring grid points; the part
// beyond the last point is lost. Stores the grid points in `grid` unless it is null. `transform` receives the
// real parts of the frequencies 0 to points / 2, then the imaginary parts of the frequencies in between.
// Returns 0; 1 for an invalid number of points; 2 for a value that is missing or outside the interval.
ZOLT_EXPORT std::int32_t zkerset(const double* data, const double* multipliers, const double* weights,
                                 std::int64_t n, double* grid, double* transform, double lo, double hi,
                                 std::int64_t points);

// Kernels: 1 is normal with standard deviation h; 2 triangular and 3 Epanechnikov, both with half-width h;
// any other one results in a flat density. Negative ripples are set to 0 unless `keepNegative` is set.
// Returns 0; 1 for an invalid number of points; 2 for an interval that is too short; 3 if h isn't positive.
ZOLT_EXPORT std::int32_t zkerfit(std::int32_t kernel, std::int32_t keepNegative, const double* transform,
                                 double* density, std::int64_t points, double h, double lo, double hi);

// Reflects the density below the bound a and above the bound b to the inside. A missing value means no bound.
// Returns 1 without changes if the reflected parts would exceed the other bound.
ZOLT_EXPORT std::int32_t zkermod(std::int32_t kernel, const double* grid, double* density,
                                 std::int64_t points, double h, double dataMin, double dataMax, double a,
                                 double b);
