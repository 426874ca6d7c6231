/*
 * Divides a range into bins of equal width whose middles are multiples of a round step, unless
 * there is just one bin. SetBinning checks the range and widens it if it is a single value, lets
 * ScaleIt search for the step, and puts the first edge half a step below the first middle. Find
 * then maps values to bins, with a slack for rounding errors like the one in ScaleIt.
 */
#include "numeric/statistics/equal_bins.h"

#include <algorithm>
#include <cmath>

#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kTolerance = kRootOfRounding;

// How far from an edge a value still lies on it.
double Jitter(double value) {
  int exponent;
  (void)std::frexp(value, &exponent);
  // The power of two is the spacing of doubles at this value, 2^-52 for 1, which exceeds the fixed
  // tolerance only for large values.
  return std::max(std::ldexp(1.0, exponent - 53), kTolerance);
}

struct Scale {
  double low;
  double high;
  double step;
};

// The smallest round step that covers the range in so many intervals.
std::optional<Scale> ScaleIt(double low, double high, std::int64_t intervals) {
  constexpr double kSteps[] = {1, 2, 2.5, 5, 10};
  const double magnitude = std::max(std::abs(low), std::abs(high));
  double slack = (high - low) * kTolerance;
  if (magnitude + 0.0001 * (high - low) == magnitude) {  // the range is lost in its numbers
    const double middle = std::abs((low + high) / 2), more = middle == 0 ? 1 : middle;
    low -= more;
    high += more;
    slack = more * kTolerance;
  }
  const double part = (high - low) / static_cast<double>(intervals);
  double power = std::pow(10, std::floor(std::log10(part)));
  // Starts with the step closest in ratio: a part of 3 is beyond sqrt(2 * 2.5) = 2.24 but not
  // sqrt(2.5 * 5) = 3.54, so it begins with 2.5.
  std::size_t i = 0;
  while (i < 4 && part / power >= std::sqrt(kSteps[i] * kSteps[i + 1])) ++i;
  double from = low, to = high;
  for (int decades = 0; decades <= 5;) {
    const double step = power * kSteps[i];
    const double first = std::floor((from + slack) / step), last = std::ceil((to - slack) / step);
    if ((last - first) * (1 + kTolerance) < static_cast<double>(intervals + 1)) {
      return Scale{first * step, (first + static_cast<double>(intervals)) * step, step};
    }
    // Within a decade, the next step has to cover the range as already extended; a new decade
    // returns to the original range.
    from = first * step;
    to = last * step;
    if (++i <= 4) continue;
    power *= 10;
    i = 0;
    from = low;
    to = high;
    ++decades;
  }
  return {};
}

}  // namespace

std::int64_t EqualBins::Find(double value) const {
  if (!(width > 0)) return 0;
  const double distance = (value - start) / width;
  const double place = std::floor(distance + Jitter(distance));
  // Clamping comes before the conversion, since a place far outside the range might not fit an
  // integer.
  return static_cast<std::int64_t>(std::clamp(place, 0.0, static_cast<double>(count - 1)));
}

std::optional<EqualBins> SetBinning(double lowest, double highest, std::int64_t count) {
  if (!(lowest <= highest) || !std::isfinite(highest - lowest) || count < 1) return {};
  if (lowest == highest) {
    const double more = lowest == 0 ? kTolerance : std::abs(lowest) * kTolerance;
    lowest -= more;
    highest += more;
  }
  // ScaleIt would divide by zero intervals here.
  if (count == 1) return EqualBins{lowest, highest - lowest, 1};
  const std::optional<Scale> scale = ScaleIt(lowest, highest, count - 1);
  if (!scale) return {};
  double middle = scale->low;  // of the first bin
  // Spare bins are shared between both ends. For 0 to 10 in 9 bins the step is 2 and the middles
  // would be 0 to 16; they become -2 to 14.
  if (scale->high > highest + 2 * scale->step && middle < lowest + scale->step) middle -= scale->step;
  return EqualBins{middle - scale->step / 2, scale->step, count};
}

}  // namespace zolt
