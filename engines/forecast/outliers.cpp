#include "engines/forecast/outliers.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "engines/forecast/season.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Successive values, and the distance of their mean from the closer one of the values before and after.
struct Outlier {
  std::size_t begin = 0, end = 0;
  double height = 0;  // negative if they are low

  double Size() const { return std::abs(height); }
};

// Returns the values from known[k] on that are far from those before and after. Several ones, at most
// `longest`, must be much lower or higher than the value before and the usual one.
std::optional<Outlier> OutlierAt(std::span<const double> values, std::span<const std::size_t> known,
                                 std::size_t k, std::size_t longest, double usual) {
  constexpr double kLow = 2.0 / 3, kHigh = 2;  // of the usual value, if there are several
  constexpr double kReturned = 0.4;            // of the first step
  const double first = values[known[k]], before = values[known[k - 1]], step = first - before;
  if (step == 0) return {};
  const bool isFar = first < kLow * std::min(before, usual) || first > kHigh * std::max(before, usual);
  if (!isFar) longest = 1;
  std::size_t next = k;
  double sum = 0;
  while (next < known.size() && next - k <= longest && (first - values[known[next]]) / step <= kReturned)
    sum += values[known[next++]];
  const std::size_t count = next - k;
  if (count > longest || next == known.size()) return {};  // a new level may begin
  const double mean = sum / static_cast<double>(count), after = values[known[next]];
  return Outlier{known[k], known[next],
                 mean - (step < 0 ? std::min(before, after) : std::max(before, after))};
}

double MiddleOf(std::vector<double> numbers) {
  const auto middle = numbers.begin() + std::ssize(numbers) / 2;
  std::ranges::nth_element(numbers, middle);
  return *middle;
}

// The usual distance between successive known values.
double UsualStep(std::span<const double> values) {
  std::vector<double> steps;
  double last = kMissing;
  for (const double value : values) {
    if (!std::isfinite(value)) continue;
    if (!IsMissing(last)) steps.push_back(std::abs(value - last));
    last = value;
  }
  return steps.empty() ? 0 : MiddleOf(std::move(steps));
}

// Whether the values some seasons before or after are on average about as far away or farther, or all
// unknown.
bool ComesAgain(std::span<const double> values, const Outlier& outlier, std::size_t season) {
  constexpr double kMostLess = 0.6;
  if (season <= 1 || !CanShowSeason(values.size(), season)) return false;
  const std::size_t apart = (outlier.end - outlier.begin + season - 1) / season * season;
  bool isKnown = false;
  for (const std::size_t shift : {0 - apart, apart}) {
    double less = 0, pairs = 0;
    for (std::size_t i = outlier.begin; i < outlier.end; ++i) {
      if (i + shift >= values.size() || !std::isfinite(values[i] - values[i + shift])) continue;
      less += (values[i] - values[i + shift]) / outlier.height;
      ++pairs;
    }
    if (less < kMostLess * pairs) return true;
    isKnown = isKnown || pairs > 0;
  }
  return !isKnown;
}

// Successive values that are low beside the usual ones.
struct Closure {
  std::size_t begin = 0, end = 0;
  double known = 0, sum = 0;  // of the shares of the usual values
  bool isYearly = false;

  double Share() const { return sum / known; }
};
constexpr double kClosed = 0.25;  // most of the usual value that is left: half of it may be a new level

// The median of values other than 0, or missing.
double UsualOf(std::span<const double> values) {
  std::vector<double> active;
  std::ranges::copy_if(values, std::back_inserter(active),
                       [](double value) { return std::isfinite(value) && value != 0; });
  return active.empty() ? kMissing : MiddleOf(std::move(active));
}

// Divides values by the usual one and its season. Missing where that is nearly 0, too.
std::vector<double> SharesOfUsual(std::span<const double> values, std::size_t season) {
  constexpr double kSlack = 0.1;
  std::vector<double> shares(values.size(), kMissing);
  // What can be negative, such as a temperature, has no closures.
  if (std::ranges::any_of(values, [](double value) { return value < 0; })) return shares;
  // A new level that begins within a cycle isn't a season. But one of only two cycles may mostly be closed.
  std::vector<std::vector<double>> ofSteps(season);
  const std::size_t length = values.size() < 3 * season ? values.size() : season;
  double ofCycle = kMissing;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (i % season == 0) ofCycle = UsualOf(values.subspan(std::min(i, values.size() - length), length));
    if (std::isfinite(values[i]) && values[i] != 0) ofSteps[i % season].push_back(values[i] / ofCycle);
  }
  const double usual = UsualOf(values);
  for (std::size_t step = 0; step < season; ++step) {
    const double here = ofSteps[step].size() > 1 ? usual * MiddleOf(std::move(ofSteps[step])) : usual;
    if (!(here > kSlack * usual)) continue;
    for (std::size_t i = step; i < values.size(); i += season) {
      if (std::isfinite(values[i])) shares[i] = values[i] / here;
    }
  }
  return shares;
}

std::vector<Closure> FindClosures(std::span<const double> shares) {
  std::vector<Closure> found;
  bool isClosed = false;
  for (std::size_t i = 0; i < shares.size(); ++i) {
    if (IsMissing(shares[i])) continue;
    const bool wasClosed = std::exchange(isClosed, shares[i] <= kClosed);
    if (isClosed && !wasClosed) found.push_back({.begin = i});
    if (isClosed) found.back().end = i + 1, ++found.back().known, found.back().sum += shares[i];
  }
  return found;
}

// Whether values fell to these at once, and rose at once if they did. Those that fall slowly also reach 0.
bool IsSudden(std::span<const double> shares, const Closure& closure) {
  constexpr double kUsual = 2.0 / 3;
  const auto meanOfNext = [&](std::size_t from, std::size_t step) {
    constexpr double kFew = 3;
    double sum = 0, known = 0;
    for (std::size_t i = from; i < shares.size() && known < kFew; i += step) {
      if (shares[i] > kClosed) sum += shares[i], ++known;
    }
    return known > 0 ? sum / known : kMissing;
  };
  const double before = meanOfNext(closure.begin - 1, 0 - std::size_t{1}), after = meanOfNext(closure.end, 1);
  return closure.Share() <= kClosed * std::fmin(before, after) &&
         (IsMissing(before) ? after : before) > kUsual;
}

// Whether values were low at the same time of the years before and after, as far as these are known.
bool ComesEachYear(std::span<const double> shares, const Closure& closure, std::size_t year) {
  constexpr double kMost = 0.6;
  bool isKnown = false;
  for (const std::size_t shift : {0 - year, year}) {
    double low = 0, known = 0;
    for (std::size_t i = closure.begin; i < closure.end; ++i) {
      if (i + shift < shares.size() && !IsMissing(shares[i + shift]))
        low += shares[i + shift] <= kClosed, ++known;
    }
    if (low < kMost * known) return false;
    isKnown = isKnown || known > 0;
  }
  return isKnown;
}

// Returns the mean of the cycle before each place; 0 if less than half of it is in the series.
std::vector<double> MeansBefore(const std::vector<double>& shares, std::size_t cycle) {
  std::vector<double> means;
  double sum = 0, known = 0;
  for (std::size_t i = 0; i < shares.size(); ++i) {
    means.push_back(i >= cycle / 2 && known > 0 ? sum / known : 0);
    if (!IsMissing(shares[i])) sum += shares[i], ++known;
    if (i >= cycle && !IsMissing(shares[i - cycle])) sum -= shares[i - cycle], --known;
  }
  return means;
}

// Whether all known values are the same, such as those of a switch, which may stay off.
bool AreConstant(std::span<const double> values) {
  const auto isKnown = [](double value) { return std::isfinite(value); };
  const auto first = std::ranges::find_if(values, isKnown);
  return std::ranges::all_of(values, [&](double value) { return !isKnown(value) || value == *first; });
}

}  // namespace

std::size_t RemoveClosures(std::span<double> values, std::size_t season, double year,
                           std::span<double> left) {
  constexpr double kFewest = 6, kRare = 0.1, kChance = 1e-3;
  constexpr double kNearZero = 0.01;           // at the end, where nothing shows that more won't last
  constexpr double kFewestOfYear = 3.0 / 365;  // three days
  const std::vector<double> shares = SharesOfUsual(values, season);
  std::vector<Closure> all = FindClosures(shares);
  const auto usual =
      static_cast<double>(std::ranges::count_if(shares, [](double share) { return share > kClosed; }));
  if (usual < kFewest || static_cast<double>(all.size()) > 1 + kRare * usual) return values.size();
  const auto apart = static_cast<std::size_t>(std::llround(year));
  const bool hasYears = apart > 2 * season;  // otherwise the season describes them
  double low = 0;
  for (Closure& each : all) {
    each.isYearly = hasYears && each.known >= kFewestOfYear * year && ComesEachYear(shares, each, apart);
    if (!each.isYearly) low += each.known;
  }
  std::size_t end = values.size();
  for (const Closure& each : all) {
    const double others = low - each.known, byChance = std::pow((others + 1) / (usual + 2), each.known);
    const bool isLast = std::ranges::all_of(std::span(shares).subspan(each.end), IsMissing);
    const bool isSingle = others <= kRare * usual && byChance <= kChance && IsSudden(shares, each) &&
                          (!isLast || each.Share() <= kNearZero);
    if (!each.isYearly && !isSingle) continue;
    const std::size_t length = each.end - each.begin;
    std::ranges::fill(values.subspan(each.begin, length), kMissing);
    if (each.isYearly) std::ranges::fill(left.subspan(each.begin, length), each.Share());
    if (each.isYearly || !isLast) continue;
    end = each.begin;
    const bool isLong = static_cast<double>(values.size() - end) > std::max(year / 12, 1.0);  // than a month
    if (isLong || AreConstant(values.first(end))) std::ranges::fill(left.subspan(end), each.Share());
  }
  for (std::size_t i = std::max(values.size(), apart); i < left.size(); ++i)
    left[i] = std::min(left[i], left[i - apart]);
  return end;
}

std::size_t RemoveDip(std::span<double> values, std::size_t season, double year) {
  constexpr std::size_t kFewest = 3;   // cycles, since two don't show which one is usual
  constexpr double kRecovered = 0.95;  // of the level; noise may hide the rest
  constexpr double kFall = 1.0 / 3;    // of the level; a recession begins more slowly
  constexpr double kMuch = 8;          // usual steps, which noise hardly reaches
  const std::size_t size = values.size();
  const bool hasYears = year > 2 * static_cast<double>(season);  // the latest weeks matter most then
  if (season <= 1 || hasYears || size < kFewest * season) return 0;
  const std::vector<double> shares = SharesOfUsual(values, season), before = MeansBefore(shares, season);
  std::vector<double> after = MeansBefore({shares.rbegin(), shares.rend()}, season), levels(size);
  std::partial_sum(after.begin(), after.end(), levels.rbegin(), std::ranges::max);
  std::ranges::reverse(after);
  // Finds the successive values that lack most of the highest level before or after them, whichever is lower.
  std::size_t begin = 0, end = 0, first = 0;
  double highest = 0, lack = 0, most = 0;
  for (std::size_t i = 0; i < size; ++i) {
    highest = std::max(highest, before[i]);
    levels[i] = std::min(levels[i], highest);
    if (!IsMissing(shares[i])) lack += kRecovered * levels[i] - shares[i];
    if (lack <= 0) lack = 0, first = i + 1;
    if (lack > most) most = lack, begin = first, end = i + 1;
  }
  if (end == 0 || end - begin > size / 2) return 0;
  // The first period often began as usual.
  const double fall = levels[begin] - std::fmin(shares[begin], shares[begin + 1]), step = UsualStep(shares);
  if (!(step > 0 && fall > std::max(kFall * levels[begin], kMuch * step))) return 0;
  while (shares[end] < kRecovered * after[end]) ++end;  // the next level may be lower, but rise
  std::ranges::fill(values.subspan(begin, end - begin), kMissing);
  return end;
}

void RemoveOutliers(std::span<double> values, std::span<const std::size_t> seasons) {
  constexpr std::size_t kFewest = 6;  // known values for each one of an outlier
  constexpr std::size_t kLongest = 90, kOfMany = 50;
  constexpr double kMuch = 2.5;
  std::vector<std::size_t> known;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (std::isfinite(values[i])) known.push_back(i);
  }
  if (known.size() < kFewest) return;
  // What can be negative, such as a temperature, has no closures.
  const bool isAmount = std::ranges::none_of(values, [](double value) { return value < 0; });
  const std::size_t longest = isAmount ? std::min(known.size() / kFewest, kLongest) : 1;
  std::vector<double> finite;
  for (const std::size_t i : known) finite.push_back(values[i]);
  const double usual = MiddleOf(std::move(finite)), usualStep = UsualStep(values);
  if (usualStep == 0) return;
  std::vector<Outlier> outliers;
  for (std::size_t k = 1; k < known.size(); ++k) {
    const std::optional<Outlier> outlier = OutlierAt(values, known, k, longest, usual);
    const auto comesAgain = [&](std::size_t season) { return ComesAgain(values, *outlier, season); };
    if (!outlier || std::ranges::any_of(seasons, comesAgain)) continue;
    // Of those that overlap, only the largest one counts.
    if (outliers.empty() || outliers.back().end <= outlier->begin) {
      outliers.push_back(*outlier);
    } else if (outliers.back().Size() < outlier->Size()) {
      outliers.back() = *outlier;
    }
  }
  std::size_t count = std::min(outliers.size(), known.size() / kOfMany + 1);
  outliers.emplace_back();
  std::ranges::partial_sort(outliers, outliers.begin() + static_cast<std::ptrdiff_t>(count) + 1,
                            std::greater(), &Outlier::Size);
  while (count > 0 && !(outliers[count - 1].Size() > kMuch * std::max(outliers[count].Size(), usualStep)))
    --count;
  for (const Outlier& outlier : std::span(outliers).first(count)) {
    std::ranges::fill(values.subspan(outlier.begin, outlier.end - outlier.begin), kMissing);
  }
}

}  // namespace zolt
