#include "programs/commands/intervals.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>

#include "numeric/statistics/binning.h"
#include "runtime/time/intervals.h"

namespace zolt {
namespace {

// count * 10^exponent, rounded correctly.
double InUnits(double count, int exponent) {
  constexpr int kSmallest = -300;
  if (exponent >= 0 || exponent < kSmallest) return count * std::pow(10, exponent);
  return count / std::pow(10, -exponent);
}

int ExponentOf(double value) { return static_cast<int>(std::floor(std::log10(value))); }

bool IsMultiple(double distance, double step) {
  constexpr double kRounding = 0.001;  // relative to the step
  return std::abs(std::remainder(distance / step, 1)) < kRounding;
}

// Intervals of equal width from first * 10^exponent on.
struct EqualWidths {
  double first = 0, width = 0;
  int count = 0, exponent = 0;

  double Limit(int i) const { return InUnits(first + i * width, exponent); }
  // The first and last interval end with the range. The last one may contain a single value.
  std::vector<double> LimitsWithin(double low, double high) const {
    std::vector<double> limits{low};
    for (int i = 1; i < count; ++i) {
      if (const double limit = Limit(i); limit > limits.back() && limit <= high) limits.push_back(limit);
    }
    limits.push_back(high);
    return limits;
  }
};

// Chooses a round width whose grid extends little beyond the range, so that uniform values have uniform
// counts. If all distances between values are multiples of `unit`, intervals contain equally many of these.
EqualWidths ChooseRound(double low, double high, int about, double unit) {
  EqualWidths best;
  double least = std::numeric_limits<double>::infinity();
  const int middle = ExponentOf((high - low) / about) - 1;  // in tenths
  for (int exponent = middle - 1; exponent <= middle + 1; ++exponent) {
    for (const double width : {10, 20, 25, 50}) {
      const double step = InUnits(width, exponent);
      // The intervals of 1 to 100 begin with 1, 11, 21, …
      const double start = IsMultiple(low - unit, step) ? unit : 0;
      const double from = (low - start) / step, to = (high - start) / step;
      const double rounding = EdgeTolerance(step, std::max(std::abs(low), std::abs(high)));
      const double first = std::floor(from + rounding);
      const double last = std::ceil(to - rounding) + (step < 1.5 * unit ? 1 : 0);
      // Negative if the last interval contains one value more, which looks worse.
      const double behind = last - to - unit / step;
      const double outside = std::max({from - first, behind, -3 * behind}), times = (last - first) / about;
      const double uneven = unit > 0 && !IsMultiple(step, unit) ? 1 : width == 25 ? 0.1 : 0;
      const double score = outside + std::abs(std::log2(times)) + uneven;
      if (score >= least) continue;
      least = score;
      best = {(first + start / step) * width, width, static_cast<int>(last - first), exponent};
    }
  }
  return best;
}

// Chooses a width with as few digits as possible of which little is outside the range.
EqualWidths DivideExactly(double low, double high, int count) {
  constexpr double kOutside = 0.25;  // relative to the width
  const double range = high - low;
  const int first = ExponentOf(range / count);
  for (int exponent = first; exponent > first - 15; --exponent) {
    const double unit = InUnits(1, exponent), from = low / unit, to = high / unit;
    const double rounding = EdgeTolerance(unit, std::max(std::abs(low), std::abs(high)));
    const double width = std::ceil(range / unit / count - rounding);
    if (count * width - (to - from) > kOutside * width) continue;
    for (const double start : {std::floor(from / width + rounding) * width, std::floor(from + rounding)}) {
      if (start + count * width >= to - rounding) return {start, width, count, exponent};
    }
  }
  return {low, range / count, count, 0};
}

std::vector<double> DateLimits(double low, double high, int most, DateKind kind, double step) {
  static const std::vector<std::u32string> kTimes = {U"SECOND",   U"SECOND10", U"MINUTE",
                                                     U"MINUTE10", U"HOUR",     U"HOUR6"},
                                           kDates = {U"DAY",    U"WEEKV",  U"MONTH",  U"QTR",
                                                     U"YEAR",   U"YEAR2",  U"YEAR5",  U"YEAR10",
                                                     U"YEAR20", U"YEAR50", U"YEAR100"};
  const bool areTimes = kind == DateKind::DateTimes;
  std::vector<std::u32string> names = areTimes ? kTimes : std::vector<std::u32string>();
  for (const std::u32string& name : kDates) names.push_back(areTimes ? U"DT" + name : name);
  QJIntervalDesc interval{};
  double count = 0;
  for (const std::u32string& name : names) {
    (void)ParseInterval(name, {}, interval);
    count = CountIntervals(low, high, interval);
    if (count < most && StepIntervals(low, 1, interval) - StepIntervals(low, 0, interval) >= step) break;
  }
  std::vector<double> limits{low};
  for (double i = 1; i <= std::min<double>(count, most); ++i) {
    const double limit = StepIntervals(low, i, interval);
    if (limit > limits.back() && limit <= high) limits.push_back(limit);
  }
  limits.push_back(high);
  return limits;
}

}  // namespace

// The sum is hardly ever a multiple by chance, unless there are few rows.
std::vector<double> StepsOf(const Distances& distances) {
  constexpr double kMost = 500, kDay = 86400, kHour = 3600;
  const auto& [rows, range, sum, distinct] = distances;
  std::vector<double> steps;
  for (const double step : {range / (distinct - 1), kDay, kHour, 1.0, 0.5, 0.1, 0.01}) {
    const bool matters = range >= step && range <= std::min(rows, kMost) * step;
    if (matters && IsMultiple(range, step) && IsMultiple(sum, step)) steps.push_back(step);
  }
  return steps;
}

std::vector<double> ChooseLimits(double low, double high, int about, DateKind kind, double step) {
  if (!(high > low) || !std::isfinite(high - low)) return {low, high};
  if (kind != DateKind::None) return DateLimits(low, high, 2 * about, kind, step);
  if (step > 0) about = static_cast<int>(std::min<double>(about, std::round((high - low) / step) + 1));
  return ChooseRound(low, high, about, step).LimitsWithin(low, high);
}

std::vector<double> DivideRange(double low, double high, int count, DateKind kind) {
  const double range = high - low;
  if (!(range > 0) || !std::isfinite(range) || count == 1) return {low, high};
  if (kind == DateKind::None) return DivideExactly(low, high, count).LimitsWithin(low, high);
  std::vector<double> limits{low};
  count = static_cast<int>(std::min<double>(count, std::floor(range) + 1));
  for (int i = 1; i < count; ++i) limits.push_back(low + std::floor((range + 1) / count * i));
  limits.push_back(high);
  return limits;
}

std::pair<double, double> CoverRange(double low, double high, int count, DateKind kind) {
  if (kind != DateKind::None) return {low, high + 1};
  const EqualWidths intervals = DivideExactly(low, high, count);
  return {intervals.Limit(0), intervals.Limit(count)};
}

}  // namespace zolt
