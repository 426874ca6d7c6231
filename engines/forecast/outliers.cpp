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
// `longest`, must be much lower than the value before and the usual one, and may also end the series.
std::optional<Outlier> OutlierAt(std::span<const double> values, std::span<const std::size_t> known,
                                 std::size_t k, std::size_t longest, double usual) {
  constexpr double kLow = 2.0 / 3, kReturned = 0.4;  // of these values, and of the first step
  const double first = values[known[k]], before = values[known[k - 1]], step = first - before;
  if (step == 0) return {};
  if (!(first < kLow * std::min(before, usual))) longest = 1;
  std::size_t next = k;
  double sum = 0;
  while (next < known.size() && next - k <= longest && (first - values[known[next]]) / step <= kReturned)
    sum += values[known[next++]];
  const std::size_t count = next - k;
  const bool isLast = next == known.size();
  if (count > longest || (isLast && count == 1)) return {};  // a new level may begin
  const double mean = sum / static_cast<double>(count), after = isLast ? before : values[known[next]];
  return Outlier{known[k], isLast ? values.size() : known[next],
                 mean - (step < 0 ? std::min(before, after) : std::max(before, after))};
}

double MiddleOf(std::vector<double> numbers) {
  const auto middle = numbers.begin() + std::ssize(numbers) / 2;
  std::ranges::nth_element(numbers, middle);
  return *middle;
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

// The mean of the values other than 0, or missing.
double MeanOfActive(std::span<const double> values) {
  double sum = 0, count = 0;
  for (const double value : values) {
    if (std::isfinite(value) && value != 0) sum += value, ++count;
  }
  return count > 0 ? sum / count : kMissing;
}

}  // namespace

std::size_t FindClosure(std::span<const double> values, std::span<const std::size_t> seasons) {
  constexpr std::size_t kFewest = 6;
  constexpr double kRare = 0.1, kChance = 1e-3;
  constexpr double kLow = 0.1, kFallen = 2.0 / 3;  // of the usual value: in a slack season, and after a fall
  const std::size_t size = values.size();
  std::size_t begin = size, zeros = 0;
  for (std::size_t i = size; i > 0 && (!std::isfinite(values[i - 1]) || values[i - 1] == 0); --i) {
    if (values[i - 1] == 0) begin = i - 1, ++zeros;
  }
  std::vector<double> before;
  std::ranges::copy_if(values.first(begin), std::back_inserter(before),
                       [](double value) { return std::isfinite(value); });
  if (zeros < 2 || before.size() < kFewest || std::ranges::min(before) < 0) return size;
  const auto known = static_cast<double>(before.size()),
             zerosBefore = static_cast<double>(std::ranges::count(before, 0));
  const double byChance = std::pow((zerosBefore + 1) / (known + 2), zeros);
  if (zerosBefore > kRare * known || byChance > kChance) return size;
  const double usual = MiddleOf(std::move(before));
  std::size_t cycle = kFewest;
  for (const std::size_t season : seasons) {
    if (season <= begin) cycle = std::max(cycle, season);
    const std::size_t apart = (size - begin + season - 1) / season * season;
    if (season > 1 && apart <= begin &&
        !(MeanOfActive(values.subspan(begin - apart, size - begin)) > kLow * usual))
      return size;
  }
  // Values that fall slowly also reach 0.
  return MeanOfActive(values.subspan(begin - cycle, cycle)) > kFallen * usual ? begin : size;
}

std::size_t RemoveOutliers(std::span<double> values, std::span<const std::size_t> seasons) {
  constexpr std::size_t kFewest = 6;  // known values for each one of an outlier
  constexpr std::size_t kLongest = 90, kOfMany = 50;
  constexpr double kMuch = 2.5;
  std::vector<std::size_t> known;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (std::isfinite(values[i])) known.push_back(i);
  }
  if (known.size() < kFewest) return values.size();
  // What can be negative, such as a temperature, has no closures.
  const bool isAmount = std::ranges::none_of(values, [](double value) { return value < 0; });
  const std::size_t longest = isAmount ? std::min(known.size() / kFewest, kLongest) : 1;
  std::vector<double> finite, steps;
  for (const std::size_t i : known) {
    if (!finite.empty()) steps.push_back(std::abs(values[i] - finite.back()));
    finite.push_back(values[i]);
  }
  const double usual = MiddleOf(std::move(finite)), usualStep = MiddleOf(std::move(steps));
  if (usualStep == 0) return values.size();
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
  std::size_t count = std::min(outliers.size(), known.size() / kOfMany + 1), end = values.size();
  outliers.emplace_back();
  std::ranges::partial_sort(outliers, outliers.begin() + static_cast<std::ptrdiff_t>(count) + 1,
                            std::greater(), &Outlier::Size);
  while (count > 0 && !(outliers[count - 1].Size() > kMuch * std::max(outliers[count].Size(), usualStep)))
    --count;
  for (const Outlier& outlier : std::span(outliers).first(count)) {
    std::ranges::fill(values.subspan(outlier.begin, outlier.end - outlier.begin), kMissing);
    if (outlier.end == values.size()) end = outlier.begin;
  }
  return end;
}

}  // namespace zolt
