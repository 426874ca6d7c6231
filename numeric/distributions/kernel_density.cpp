/*
 * Estimates a density by convolution in the frequency domain. Values are spread over a periodic
 * grid and transformed, and the stored transform already carries the normalization. Smoothing
 * therefore only multiplies it by one kernel factor per frequency and transforms back, so several
 * bandwidths can be tried on data binned once. Folding at bounds comes last and works in place on
 * the smoothed density.
 */
#include "numeric/distributions/kernel_density.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <numbers>
#include <span>
#include <vector>

#include "numeric/distributions/fourier.h"
#include "numeric/distributions/polynomial.h"

namespace zolt {
namespace {

using Complex = std::complex<double>;

constexpr double kLeastScale = 1.491668147e-149;

bool IsGridSize(std::int64_t points) {
  return points >= 8 && std::has_single_bit(static_cast<std::uint64_t>(points));
}

// The Fourier transform of a kernel with h = 1 at t > 0.
double KernelFactor(std::int32_t kernel, double t) {
  switch (kernel) {
    case 1: return std::exp(-0.5 * t * t);
    case 2: return std::pow(std::sin(0.5 * t) / (0.5 * t), 2);
    case 3:
      // Near 0 the terms sin t and t cos t almost cancel, so a series replaces their difference.
      if (t < 0.1) return Polynomial(t * t, 1, -1 / 10.0, 1 / 280.0, -1 / 15120.0);
      return 3 * (std::sin(t) - t * std::cos(t)) / (t * t * t);
    default: return 0;
  }
}

// Rounding errors cause ripples of either sign where the density is 0: sets single values whose sign differs
// from their neighbours to 0.
void RemoveRipples(std::span<double> y) {
  const auto turns = [&](std::size_t i, std::size_t j) { return j < y.size() && y[i] * y[j] < 0; };
  double run = 0;  // sum of consecutive values with the same sign
  for (std::size_t i = 0; i < y.size(); ++i) {
    if (run == 0) {
      // A run starts only if neither of the next two values has the opposite sign; the last point
      // can't start one. With 1e-18, -1e-18, 0.2, 0.3 the first two become 0 and 0.2 starts a run.
      if (i + 1 == y.size() || turns(i, i + 1) || turns(i, i + 2)) y[i] = 0;
      run = y[i];
    } else if (y[i] == 0) {
      run = 0;
    } else if (turns(i, i + 1) && run * y[i] < 0) {
      y[i] = run = 0;
    }
  }
}

// Access to a density from either end of its grid, with distances in grid steps.
class FromEnd {
 public:
  FromEnd(std::span<double> density, bool fromTop) : d(density), top(fromTop) {}

  // Reflects the part outside of `bound`, up to the distance `reach`, to the inside.
  void Fold(double bound, double reach) {
    const double nearest = std::round(bound);
    // Otherwise a bound at 3.0000000001 would be rounded up to 4, and point 3 would count as
    // outside.
    if (std::fabs(bound - nearest) < 1e-9) bound = nearest;
    const double last = static_cast<double>(d.size()) - 1, end = std::max(std::floor(reach), 0.0);
    const double first = std::clamp(std::ceil(bound), 0.0, last + 1);
    // With bound 2.5 and reach 0, this adds point 2 to 3, 1 to 4 and 0 to 5. A point exactly on
    // the bound is doubled. The outside is the source here, so it may be cleared only afterwards.
    for (double i = first; i <= last && 2 * bound - i >= end; ++i) At(i) += Between(2 * bound - i);
    for (double i = 0; i < first; ++i) At(i) = 0;
  }

 private:
  double& At(double i) {
    const auto index = static_cast<std::size_t>(i);
    return d[top ? d.size() - 1 - index : index];
  }
  double Between(double i) {
    const double whole = std::floor(i), part = i - whole;
    // A whole position must not touch the next point, which may be beyond the end of the grid.
    return part == 0 ? At(whole) : (1 - part) * At(whole) + part * At(whole + 1);
  }

  std::span<double> d;
  bool top;
};

}  // namespace
}  // namespace zolt

using namespace zolt;

std::int32_t zkerset(const double* data, const double* multipliers, const double* weights, std::int64_t n,
                     double* grid, double* transform, double lo, double hi, std::int64_t points) {
  if (!IsGridSize(points)) return 1;
  const auto count = static_cast<double>(points);
  const double step = (hi - lo) / count;
  if (grid != nullptr) {
    for (std::int64_t j = 0; j < points; ++j) grid[j] = lo + static_cast<double>(j) * step;
  }

  std::vector<Complex> mass(static_cast<std::size_t>(points));
  double total = 0;
  for (std::int64_t i = 0; i < n; ++i) {
    const double at = (data[i] - lo) / step, cell = std::floor(at);
    if (!(cell >= 0 && cell <= count)) return 2;
    const double weight = weights != nullptr ? weights[i] : 1;
    total += weight;
    // Point j + 1 must exist, so values from the last grid point on add no mass, though their
    // weight is already in the total.
    if (cell > count - 2) continue;
    const double own = multipliers != nullptr ? multipliers[i] * weight : weight;
    const auto j = static_cast<std::size_t>(cell);
    // A value at 3.25 steps gives 0.75 of its mass to point 3 and 0.25 to point 4.
    mass[j] += (1 - (at - cell)) * own;
    mass[j + 1] += (at - cell) * own;
  }

  FourierTransform(mass, -1);
  const double unit = 1 / (step * total * count);
  const std::size_t half = mass.size() / 2;
  for (std::size_t k = 0; k <= half; ++k) transform[k] = mass[k].real() * unit;
  // For real input the imaginary parts at 0 and points / 2 are 0 and aren't stored. With 8 points,
  // elements 0 to 4 are real parts and 5 to 7 imaginary ones.
  for (std::size_t k = 1; k < half; ++k) transform[half + k] = mass[k].imag() * unit;
  return 0;
}

std::int32_t zkerfit(std::int32_t kernel, std::int32_t keepNegative, const double* transform, double* density,
                     std::int64_t points, double h, double lo, double hi) {
  const double period = hi - lo;
  if (!(period > kLeastScale)) return 2;
  if (!IsGridSize(points)) return 1;
  const double angle = 2 * std::numbers::pi * h / period;
  if (kernel >= 1 && kernel <= 3 && !(angle > kLeastScale)) return 3;

  const auto half = static_cast<std::size_t>(points) / 2;
  std::vector<Complex> smooth(2 * half);
  // The factor at frequency 0 is 1, which preserves the total mass; `KernelFactor` would divide by
  // 0 there.
  smooth[0] = transform[0];
  for (std::size_t k = 1; k <= half; ++k) {
    const double factor = KernelFactor(kernel, static_cast<double>(k) * angle);
    smooth[k] = factor * Complex(transform[k], k < half ? transform[half + k] : 0);
    // Conjugate symmetry makes the transformed result real, apart from rounding.
    smooth[2 * half - k] = std::conj(smooth[k]);
  }
  FourierTransform(smooth, 1);

  const std::span result(density, smooth.size());
  std::ranges::transform(smooth, result.begin(), [](Complex value) { return value.real(); });
  // This must precede the removal of negative values, whose signs reveal the ripples.
  RemoveRipples(result);
  if (keepNegative == 0) {
    for (double& value : result) value = std::max(value, 0.0);
  }
  return 0;
}

std::int32_t zkermod(std::int32_t kernel, const double* grid, double* density, std::int64_t points, double h,
                     double dataMin, double dataMax, double a, double b) {
  if (points < 2) return 0;
  const double reach = kernel == 1 ? 3 * h : h, low = dataMin - reach, high = dataMax + reach;
  bool below = a > grid[0];
  bool above = b < grid[points - 1];
  // A bound that the smoothed data don't cross needs no folding. If both are crossed, neither
  // mirror image may pass the opposite bound: with a = 0, b = 10 and low = -12 it would reach 12.
  if (below && above) {
    if (low >= a) {
      below = false;
    } else if (high <= b) {
      above = false;
    } else if (2 * a - low > b || 2 * b - high < a) {
      return 1;
    }
  }
  const double step = grid[1] - grid[0], last = static_cast<double>(points - 1);
  const std::span values(density, static_cast<std::size_t>(points));
  const auto place = [&](double x) { return (x - grid[0]) / step; };
  if (below) FromEnd(values, false).Fold(place(a), place(low));
  if (above) FromEnd(values, true).Fold(last - place(b), last - place(high));
  return 0;
}
