/*
 * Chooses the position, width and number of histogram bins from a partial request, and finds the
 * bin of a value. BinChooser checks the range, drops requested settings that cannot cover it, and
 * then picks a strategy by which of count, width and anchor remain. The strategies get round
 * numbers from ScaleIt, which fits a scale to a given number of steps, or from ComputeNBins, which
 * derives the number from the rows, and they store their result with Take. Comparisons allow for a
 * small tolerance, so that rounding does not move a value or an edge into the next bin.
 */
#include "numeric/statistics/binning.h"

#include <algorithm>
#include <cmath>

#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kTolerance = kRootOfRounding;  // relative to the range
// Must stay ascending: one user keeps the last width that fits, the other tries them from the
// largest down.
constexpr double kNiceWidths[] = {1, 1.2, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10};

// The value divided by a power of ten: above 1, up to 10.
double Mantissa(double value) {
  while (value <= 1) value *= 10;
  while (value > 10) value /= 10;
  // 0.02 becomes 2 and 250 becomes 2.5, but 1 becomes 10. The value must be positive, as zero
  // would never leave the first loop.
  return value;
}

double WholeIfClose(double value, double tolerance) {
  // Accepts a whole number within the tolerance on either side: with 0.001, both 2.9995 and 3.0005
  // become 3, while 3.5 stays as it is.
  const double whole = std::floor(value + tolerance);
  return whole + 2 * tolerance >= value + tolerance ? whole : value;
}

// Chooses whatever the request leaves open.
class BinChooser {
 public:
  BinChooser(const BinRequest& itsRequest, Bins& chosen)
      : request(itsRequest), bins(chosen), low(request.minimum), high(request.maximum) {}

  Status Choose() {
    if (IsMissing(low) || IsMissing(high) || high < low) return ZOLT_E_NO_BINS;
    // A single value has no range to divide, so it is widened a little on both sides.
    if (low == high) {
      low -= low == 0 ? kTolerance : std::abs(low) * kTolerance;
      high += high == 0 ? kTolerance : std::abs(high) * kTolerance;
    }
    constexpr double kMostWidths = 8;  // beyond the range, where edges must be finite, too
    // `bins` is still untouched here, so a failed request leaves it as it was.
    if (!std::isfinite(kMostWidths * (high - low))) return ZOLT_E_NO_BINS;
    const BinAlignment alignment = request.isExact ? BinAlignment::LowerEdge : request.alignment;
    offset = alignment == BinAlignment::Middle ? 0.5 : alignment == BinAlignment::LowerEdge ? 0 : 1;
    bins.isRightClosed = request.isRightClosed;

    const double count = static_cast<double>(request.count);
    const bool hasCount = request.count > 0;
    bool hasWidth = request.width > 0 && std::isfinite(request.width);
    bool hasAnchor = std::isfinite(request.anchor);
    // The first bin must not start above the minimum. An anchor at the lower edge is dropped if it
    // would; otherwise the width gives way: with a minimum of 0, an anchor of 5 in the middle of a
    // bin of width 4 would start at 3.
    if (alignment == BinAlignment::LowerEdge) {
      hasAnchor = hasAnchor && request.anchor <= low;
    } else if (hasAnchor && hasWidth && request.anchor - offset * request.width > low) {
      hasWidth = false;
    }
    if (hasCount && hasWidth) {
      // A width that is too small for the count is ignored from here on. A request that gives all
      // three settings is met literally if its bins cover the range, and a single bin even if it
      // does not.
      hasWidth = count * request.width >= high - low;
      const double start = request.anchor - offset * request.width;
      const bool covers = start <= low && start + count * request.width >= high;
      if (hasAnchor && (covers || request.count == 1)) {
        return Take(request.anchor, request.width, request.count);
      }
    }

    if (hasCount && hasAnchor) return FromCountAndAnchor(hasWidth);
    if (hasCount && hasWidth) return FromCountAndWidth();
    if (hasCount) return FromCount();
    if (hasAnchor) return FromAnchor(hasWidth);
    if (hasWidth) return FromWidth();
    return Freely();
  }

 private:
  Status Take(double anchor, double width, std::int64_t count) {
    bins.anchor = anchor;
    bins.width = width;
    // The anchor may be the lower edge, middle or upper edge of the first bin, so the start
    // depends on `offset`, which must be set before.
    bins.start = anchor - offset * width;
    bins.count = count;
    return {};
  }

  std::int64_t CountFrom(double start, double width) const {
    // The cap comes before the conversion, because a larger quotient might not fit into the
    // integer.
    return std::max(static_cast<std::int64_t>(std::min(std::ceil((high - start) / width), 1e18)),
                    std::int64_t{1});
  }

  Status FromCountAndAnchor(bool hasWidth) {
    if (request.isExact) {
      return Take(low, hasWidth ? request.width : (high - low) / static_cast<double>(request.count),
                  request.count);
    }
    Scale scale{low, high};
    // `count` bins have count - 1 steps between their anchors. A count of 1 leaves no step, so
    // ScaleIt fails and the bins are chosen freely.
    return ScaleIt(request.count - 1, false, scale) ? Take(scale.low, scale.step, request.count) : Freely();
  }

  // The width is given and large enough: only the position of the bins must be chosen.
  Status FromCountAndWidth() {
    const double width = request.width, length = static_cast<double>(request.count) * width;
    if (request.isExact) return Take(low, width, request.count);
    const double slack = (high - low) * kTolerance, mantissa = Mantissa(width);
    // Tries the roundest positions first and takes the first one that covers the range. For 3 bins
    // of width 5 with anchors at lower edges and values from 2 to 14, the unit 10 already works:
    // the anchor is 0 and the bins end at 15.
    for (auto nice = std::rbegin(kNiceWidths); nice != std::rend(kNiceWidths); ++nice) {
      const double unit = *nice * width / mantissa, half = unit / 2;
      const double anchor = offset == 0.5 ? std::floor((low + slack + half) / half) * half
                            : offset == 0 ? std::floor((low + slack) / unit) * unit
                                          : std::ceil((low + slack + unit) / unit) * unit;
      const double start = anchor - offset * width;
      if (start <= low && start + length >= high) return Take(anchor, width, request.count);
    }
    // No round position fits, so the excess length is split evenly between both ends.
    return Take(low - (length - (high - low)) / 2 + offset * width, width, request.count);
  }

  Status FromCount() {
    const double range = high - low;
    const auto count = static_cast<double>(request.count);
    if (request.count == 1) return Take(low + offset * range, range, 1);
    if (request.isExact) return Take(low, range / count, request.count);
    Scale scale{low, high};
    if (!ScaleIt(request.count - 1, false, scale)) {  // for example if two bins must contain both signs
      return Take(low + offset * range / count, range / count, request.count);
    }
    // The scale can end far above the maximum, since it is always `count` steps long. Moving it
    // down by one step then shares the spare room between both ends.
    const bool startsEarly = scale.high > high + 2 * scale.step && scale.low < low + scale.step;
    return Take(scale.low - (startsEarly ? scale.step : 0), scale.step, request.count);
  }

  Status FromAnchor(bool hasWidth) {
    if (hasWidth) return Take(low, request.width, CountFrom(low - offset * request.width, request.width));
    double anchor, width;
    // Only the count is used; `anchor` and `width` just receive the other results.
    const std::int64_t count = ComputeNBins(request.rows, low, high, anchor, width);
    if (request.isExact) return Take(low, (high - low) / static_cast<double>(count), count);
    Scale scale{low, high};
    return ScaleIt(count, true, scale) ? Take(low, scale.step, count + 1) : Freely();
  }

  Status FromWidth() {
    const double width = request.width;
    const std::int64_t count = CountFrom(low - offset * width, width);
    if (request.isExact) return Take(low, width, count);
    Scale scale{low, high};
    double anchor = ScaleIt(count, false, scale) ? scale.low : low;
    const double start = anchor - offset * width;
    // Moves by whole widths to keep the anchor on its grid: a start of 7 with a minimum of 2 and a
    // width of 3 goes down by 6. The count is then taken from the new start.
    if (start > low) anchor -= std::ceil((start - low) / width) * width;
    return Take(anchor, width, CountFrom(anchor - offset * width, width));
  }

  Status Freely() {
    double anchor, width;
    if (request.isExact) {
      std::int64_t count =
          request.count > 0 ? request.count : ComputeNBins(request.rows, low, high, anchor, width);
      if (count == 1) count = 3;
      return Take(low, IsMissing(request.width) ? (high - low) / static_cast<double>(count) : request.width,
                  count);
    }
    std::int64_t count = ComputeNBins(request.rows, low, high, anchor, width);
    // A count of 1 means that no width could be derived from the data. Three bins are used, and
    // the anchor moves down by one so that the minimum belongs to the second.
    if (count == 1) {
      count = 3;
      anchor -= width;
    }
    (void)Take(anchor, width, count);
    // The minimum must not be at an open edge.
    const auto missesLow = [&] { return request.isRightClosed ? bins.start >= low : bins.start > low; };
    const auto missesHigh = [&] { return high > bins.Edge(bins.count) + (high - low) * kTolerance; };
    while (missesLow()) (void)Take(bins.anchor - width, width, bins.count + 1);
    while (missesHigh()) ++bins.count;
    return {};
  }

  const BinRequest& request;
  Bins& bins;
  double low, high;
  double offset = 0.5;  // position of the anchor within its bin
};

}  // namespace

double EdgeTolerance(double width, double largest) {
  constexpr double kOfDifferences = 9e-11, kOfNumbers = 0x1p-51, kMost = 0.05;
  if (width == std::floor(width)) return kOfDifferences;  // the edges are exact, also among long numbers
  // Expresses the rounding of the largest number in widths: 1e6 with a width of 0.1 gives about
  // 4.4e-9. The upper limit keeps the tolerance a small part of a bin.
  return std::clamp(kOfNumbers * std::abs(largest) / width, kOfDifferences, kMost);
}

double jitter(double x) {
  if (std::abs(x) < 0x1p26) return kTolerance;  // most values
  int exponent;
  std::frexp(x, &exponent);
  // This is the distance between neighbouring doubles at this size, for example 2^-22 at 2^30.
  // Anything much smaller would vanish when added to x.
  return std::max(std::ldexp(1.0, exponent - 53), kTolerance);
}

std::int64_t Bins::Find(double value) const {
  const double place = width > 0 ? (value - start) / width : 0;
  // A value within the jitter of an edge counts as lying on it. At place 2, bins closed on the
  // right give bin 1 and the others bin 2.
  const double bin = isRightClosed ? std::ceil(place - jitter(place)) - 1 : std::floor(place + jitter(place));
  // Values outside the bins go to the first or last one. Needs at least one bin.
  return static_cast<std::int64_t>(std::clamp(bin, 0.0, static_cast<double>(count - 1)));
}

Status SetBinning(const BinRequest& request, Bins& bins) { return BinChooser(request, bins).Choose(); }

std::int64_t ComputeNBins(std::int64_t rows, double low, double high, double& anchor, double& width) {
  constexpr double kMostPrecise = 2.3148148148148148e-06;
  constexpr double kLargestRounded = 214'748'364;
  // These results stand if the function returns 1 early, so callers can use them in any case.
  anchor = low;
  width = low == 0 ? 1 : std::abs(low);
  const double range = high - low;
  if (rows <= 0 || (std::abs(high) + std::abs(low)) * (kTolerance / 2) >= range) return 1;

  double wanted = std::cbrt(2 * static_cast<double>(rows));
  // The subtraction keeps a root that is slightly too large from being rounded up to one bin more.
  // 100 rows give 5.85 and thus 6 bins.
  if (wanted <= kLargestRounded) wanted = std::ceil(wanted - 8.881784197001256e-16);
  const double count = std::trunc(wanted);
  const double slack = range * kTolerance, tolerance = std::min(slack, kMostPrecise);
  const double least = (range - 2 * (range / (2 * count) - slack)) / (count - 1);
  if (least == 0) return 1;

  const double mantissa = Mantissa(least);
  double nice = 1;
  for (const double each : kNiceWidths) {
    // The margin lets a width that is just short of a nice one, such as 2.49995, still become 2.5.
    if (each <= mantissa + 0.0001) nice = each;
  }
  width = WholeIfClose(least * nice / mantissa, tolerance);
  const double half = width / 2;
  anchor = WholeIfClose(std::floor((low + slack + half) / half) * half, tolerance);
  const double last = std::ceil((high + slack - half) / half) * half;
  // Counts half widths between the first and last middle. For 100 rows from 0 to 10 the width is
  // 1.5, the middles are 0.75 and 9.75, and 12 halves make 7 bins.
  const auto halves = static_cast<std::int64_t>(std::floor((slack - anchor + last) / half));
  // With an odd number of halves the bins cannot fit both ends. The additional half goes below if
  // the first middle is further from its end than the last one.
  if (halves % 2 != 0 && anchor - low > high + slack - last) anchor -= half;
  return (halves + 3) / 2;
}

bool ScaleIt(std::int64_t count, bool keepsLow, Scale& scale) {
  static const double kSteps[] = {1, 2, 2.5, 5, 10};
  // Geometric means of neighbouring steps, so the search starts with the step closest in ratio: 3
  // lies between the roots of 5 and 12.5 and starts at 2.5.
  static const double kThresholds[] = {std::sqrt(2.0), std::sqrt(5.0), std::sqrt(12.5), std::sqrt(50.0)};
  constexpr int kMostDecades = 5;
  double low = scale.low, high = scale.high;
  double slack = (high - low) * kTolerance;
  const double largest = std::max(std::abs(low), std::abs(high));
  if (largest + 0.0001 * (high - low) == largest) {  // the range is negligible relative to the values
    const double middle = std::abs((low + high) / 2);
    const double step = middle == 0 ? 1 : middle;
    keepsLow ? high += 2 * step : (low -= step, high += step);
    slack = step * kTolerance;
  }
  if (count <= 0) return false;

  const double least = (high - low) / static_cast<double>(count);
  double decade = std::pow(10, std::floor(std::log10(least)));
  std::size_t nice = 0;
  while (nice < std::size(kThresholds) && kThresholds[nice] <= least / decade) ++nice;
  double from = low, to = high;
  for (int decades = 0; decades <= kMostDecades;) {
    const double step = decade * kSteps[nice];
    const double first = std::floor((from + slack) / step), last = std::ceil((to - slack) / step);
    // From 3 to 47 with 4 steps, a step of 10 would need 5, so 20 is taken and the scale runs from
    // 0 to 80. It may end well above the maximum because it always has `count` steps.
    if (std::trunc((last - first) * (1 + kTolerance)) <= static_cast<double>(count)) {
      scale.low = keepsLow ? low : first * step;
      scale.high = scale.low + static_cast<double>(count) * step;
      scale.step = step;
      return true;
    }
    if (++nice < std::size(kSteps)) {
      // Within a decade, the next step must cover the range already rounded outwards; a new decade
      // starts again from the original range.
      from = first * step;
      to = last * step;
    } else {
      nice = 0;
      decade *= 10;
      ++decades;
      from = low;
      to = high;
    }
  }
  // No step fits, for instance if a single step must cover both signs, as 0 is a multiple of every
  // step. `scale` is unchanged then.
  return false;
}

}  // namespace zolt
