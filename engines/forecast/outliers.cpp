#include "engines/forecast/outliers.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "engines/forecast/season.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Successive values, and their distance from the closer one of the values before and after.
struct Outlier {
  std::size_t begin = 0, end = 0;
  double height = 0;  // negative if they are low

  double Size() const { return std::abs(height); }
};

// Whether the values some seasons before or after are on average about as far away or farther, or all
// unknown.
bool ComesAgain(std::span<const double> values, const Outlier& outlier, std::size_t season) {
  constexpr double kMostLess = 0.7;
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

}  // namespace

void RemoveOutliers(std::span<double> values, std::span<const std::size_t> seasons) {
  constexpr std::size_t kFewest = 6;  // known values for each one of an outlier
  constexpr std::size_t kLongest = 14, kOfMany = 25;
  constexpr double kMuch = 2.5;
  std::vector<std::size_t> known;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (std::isfinite(values[i])) known.push_back(i);
  }
  if (known.size() < kFewest) return;
  std::vector<double> steps;
  std::vector<Outlier> outliers;
  for (std::size_t k = 1; k < known.size(); ++k) {
    const double value = values[known[k]], step = value - values[known[k - 1]];
    steps.push_back(std::abs(step));
    if (step == 0) continue;
    const std::size_t longest = step < 0 ? std::min(known.size() / kFewest, kLongest) : 1;
    const auto later = std::span(known).subspan(k + 1, std::min(longest, known.size() - k - 1));
    // If the values don't return by half of the step, a new level may begin.
    const auto end =
        std::ranges::find_if(later, [&](std::size_t i) { return (value - values[i]) / step > 0.5; });
    if (end == later.end()) continue;
    const double next = value - values[*end];
    const Outlier outlier{known[k], *end, std::abs(step) < std::abs(next) ? step : next};
    const auto comesAgain = [&](std::size_t season) { return ComesAgain(values, outlier, season); };
    if (std::ranges::none_of(seasons, comesAgain)) outliers.push_back(outlier);
  }
  const auto middle = steps.begin() + std::ssize(steps) / 2;
  std::ranges::nth_element(steps, middle);
  if (*middle == 0) return;
  std::size_t count = std::min(outliers.size(), known.size() / kOfMany + 1);
  outliers.emplace_back();
  std::ranges::sort(outliers, std::greater(), &Outlier::Size);
  while (count > 0 && !(outliers[count - 1].Size() > kMuch * std::max(outliers[count].Size(), *middle)))
    --count;
  for (const Outlier& outlier : std::span(outliers).first(count)) {
    std::ranges::fill(values.subspan(outlier.begin, outlier.end - outlier.begin), kMissing);
  }
}

}  // namespace zolt
