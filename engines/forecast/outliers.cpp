#include "engines/forecast/outliers.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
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

// Divides values by the usual ones at their steps of the season. Missing where these are nearly 0, too.
std::vector<double> SharesOfUsual(std::span<const double> values, std::size_t season) {
  constexpr double kSlack = 0.1;
  std::vector<double> all;
  std::vector<std::vector<double>> ofSteps(season);
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (!std::isfinite(values[i]) || values[i] == 0) continue;
    all.push_back(values[i]);
    ofSteps[i % season].push_back(values[i]);
  }
  std::vector<double> shares(values.size(), kMissing);
  // What can be negative, such as a temperature, has no closures.
  if (all.empty() || std::ranges::min(all) < 0) return shares;
  const double usual = MiddleOf(std::move(all));
  for (std::size_t step = 0; step < season; ++step) {
    const double here = ofSteps[step].size() > 1 ? MiddleOf(std::move(ofSteps[step])) : usual;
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

// Returns the mean of the cycle that begins at each place, or of its part in the series.
std::vector<double> MeansOfCycles(const std::vector<double>& shares, std::size_t cycle) {
  std::vector<double> means(shares.size());
  double sum = 0, known = 0;
  const auto add = [&](std::size_t i, double sign) {
    if (i < shares.size() && !IsMissing(shares[i])) sum += sign * shares[i], known += sign;
  };
  for (std::size_t i = shares.size(); i-- > 0;) {
    add(i, 1);
    add(i + cycle, -1);
    means[i] = known > 0 ? sum / known : 0;
  }
  return means;
}

// Returns the highest mean of a cycle before or after each place, whichever is lower; 0 in the first half of
// a cycle and in the last cycle. `before` are the means of cycles that end at each place, `after` of those
// that begin there.
std::vector<double> LevelsAround(std::span<const double> before, std::span<const double> after,
                                 std::size_t cycle) {
  std::vector<double> levels(before.size());
  for (std::size_t i = cycle / 2; i < levels.size(); ++i) levels[i] = std::max(levels[i - 1], before[i - 1]);
  double next = 0;
  for (std::size_t i = levels.size(); i-- > 0;) {
    levels[i] = std::min(levels[i], next);
    if (i + cycle <= levels.size()) next = std::max(next, after[i]);
  }
  return levels;
}

// Successive shares that are lower than the levels around them, and the sum of what they lack.
struct Dip {
  std::size_t begin = 0, end = 0;
  double sum = 0;
};

Dip FindLargestDip(std::span<const double> shares, std::span<const double> levels) {
  constexpr double kNearly = 0.85;  // so that noise doesn't add up
  Dip largest, now;
  for (std::size_t i = 0; i < shares.size(); ++i) {
    if (!IsMissing(shares[i])) now.sum += kNearly * levels[i] - shares[i];
    if (now.sum <= 0) now = {.begin = i + 1};
    now.end = i + 1;
    if (now.sum > largest.sum) largest = now;
  }
  return largest;
}

// Whether values fell at once, and others are rarely as low. Otherwise they are a part of a cycle, or noise.
bool IsSingle(const Dip& dip, std::span<const double> shares, std::span<const double> levels) {
  constexpr double kLow = 2.0 / 3, kRare = 0.1;
  constexpr double kClearly = 50;  // sums of noise depend on its variance
  const double step = UsualStep(shares), before = std::fmin(shares[dip.begin - 1], levels[dip.begin]);
  // The first period often began as usual.
  const double first = std::fmin(shares[dip.begin], shares[dip.begin + 1]);
  if (!(step > 0 && dip.sum > kClearly * step * step && first < kLow * before)) return false;
  double low = 0, others = 0;
  for (std::size_t i = 0; i < shares.size(); ++i) {
    if (i < dip.begin || i >= dip.end) low += shares[i] < kLow * levels[i], ++others;
  }
  return low <= kRare * others && 2 * others > static_cast<double>(shares.size());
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
  constexpr double kNearly = 0.95;
  const std::size_t cycle = std::max(season, static_cast<std::size_t>(std::llround(year)));
  if (cycle <= 1 || values.size() < 2 * cycle) return 0;
  const std::vector<double> shares = SharesOfUsual(values, season), after = MeansOfCycles(shares, cycle);
  std::vector<double> before = MeansOfCycles({shares.rbegin(), shares.rend()}, cycle);
  std::ranges::reverse(before);
  const std::vector<double> levels = LevelsAround(before, after, cycle);
  const Dip dip = FindLargestDip(shares, levels);
  if (dip.sum == 0 || !IsSingle(dip, shares, levels)) return 0;
  // Values have recovered where they reach the next ones, or a line to these from the level before.
  const double apart = static_cast<double>(cycle);
  const auto hasRecovered = [&](std::size_t i) {
    const double length = static_cast<double>(i - dip.begin);
    const double onLine = std::lerp(before[dip.begin - 1], after[i], (length + apart / 2) / (length + apart));
    return shares[i] >= kNearly * std::min(after[i], onLine);
  };
  std::size_t end = dip.end;
  while (end < values.size() && !hasRecovered(end)) ++end;
  std::ranges::fill(values.subspan(dip.begin, end - dip.begin), kMissing);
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
