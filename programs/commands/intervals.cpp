#include "programs/commands/intervals.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>

#include "runtime/time/intervals.h"

namespace zolt {
namespace {

constexpr double kRounding = 1e-9;  // relative to a step

// count * 10^exponent, rounded correctly.
double InUnits(double count, int exponent) {
  constexpr int kSmallest = -300;
  if (exponent >= 0 || exponent < kSmallest) return count * std::pow(10, exponent);
  return count / std::pow(10, -exponent);
}

int ExponentOf(double value) { return static_cast<int>(std::floor(std::log10(value))); }

// The limits `first`, `first + width` and so on between `low` and `high`, in units of 10^exponent.
std::vector<double> LimitsWithin(double low, double high, double first, double width, int exponent) {
  std::vector<double> limits{low};
  for (double at = first; InUnits(at, exponent) < high; at += width) {
    if (const double limit = InUnits(at, exponent); limit > limits.back()) limits.push_back(limit);
    if (at + width == at) break;
  }
  limits.push_back(high);
  return limits;
}

// Intervals from first * 10^exponent on.
struct RoundIntervals {
  double score = std::numeric_limits<double>::infinity(), first = 0, width = 0, count = 0;
  int exponent = 0;
};

// Chooses a round width whose grid extends little beyond the range, so that uniform values have uniform
// counts.
RoundIntervals ChooseRound(double low, double high, int about) {
  RoundIntervals best;
  const int middle = ExponentOf((high - low) / about) - 1;  // in tenths
  for (int exponent = middle - 1; exponent <= middle + 1; ++exponent) {
    for (const double width : {10, 20, 25, 50}) {
      const double step = InUnits(width, exponent), from = low / step, to = high / step;
      const double first = std::floor(from + kRounding), last = std::ceil(to - kRounding);
      const double outside = std::max(from - first, last - to), times = (last - first) / about;
      const double score = outside + std::abs(std::log2(times)) + (width == 25 ? 0.1 : 0);
      if (score < best.score) best = {score, first * width, width, last - first, exponent};
    }
  }
  return best;
}

std::vector<double> DateLimits(double low, double high, int most, DateKind kind) {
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
    if (count < most) break;
  }
  std::vector<double> limits{low};
  for (double i = 1; i <= std::min<double>(count, most); ++i) {
    const double limit = StepIntervals(low, i, interval);
    if (limit > limits.back() && limit < high) limits.push_back(limit);
  }
  limits.push_back(high);
  return limits;
}

}  // namespace

std::vector<double> ChooseLimits(double low, double high, int about, DateKind kind) {
  if (!(high > low) || !std::isfinite(high - low)) return {low, high};
  if (kind != DateKind::None) return DateLimits(low, high, 2 * about, kind);
  const RoundIntervals chosen = ChooseRound(low, high, about);
  return LimitsWithin(low, high, chosen.first, chosen.width, chosen.exponent);
}

EqualIntervals CoverRange(double low, double high, int about, DateKind kind) {
  if (kind != DateKind::None) {
    const double range = high - low + 1, width = std::ceil(range / about);
    return {low, low + std::ceil(range / width) * width, static_cast<int>(std::ceil(range / width))};
  }
  const auto [score, first, width, count, exponent] = ChooseRound(low, high, about);
  return {InUnits(first, exponent), InUnits(first + count * width, exponent), static_cast<int>(count)};
}

std::vector<double> DivideRange(double low, double high, int count, DateKind kind) {
  const double range = high - low;
  if (!(range > 0) || !std::isfinite(range) || count == 1) return {low, high};
  std::vector<double> limits{low};
  if (kind != DateKind::None) {
    count = static_cast<int>(std::min<double>(count, std::floor(range) + 1));
    for (int i = 1; i < count; ++i) limits.push_back(low + std::floor((range + 1) / count * i));
    limits.push_back(high);
    return limits;
  }
  // Tries widths with as few digits as possible, if little of the intervals is outside the range.
  constexpr double kOutside = 0.25;  // relative to the width
  const int first = ExponentOf(range / count);
  for (int exponent = first; exponent > first - 15; --exponent) {
    const double unit = InUnits(1, exponent), from = low / unit, to = high / unit;
    const double width = std::ceil(range / unit / count - kRounding);
    if (count * width - (to - from) > kOutside * width) continue;
    for (const double start : {std::floor(from / width + kRounding) * width, std::floor(from + kRounding)}) {
      if (start + count * width < to - kRounding) continue;
      limits = LimitsWithin(low, high, start, width, exponent);
      if (std::ssize(limits) == count + 1) return limits;
    }
  }
  limits.assign(1, low);
  for (int i = 1; i < count; ++i) limits.push_back(low + range / count * i);
  limits.push_back(high);
  return limits;
}

}  // namespace zolt
