#include "engines/forecast/season.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/api/missing.h"

namespace zolt {
namespace {

// Distances of the values from a moving average over a season, which continues the overall trend at both
// ends. If values are missing by chance, it contains some steps more often than others, so their known
// `effects` are subtracted.
std::vector<double> DistancesFromLevel(std::span<const double> values, std::span<const double> effects) {
  const std::size_t season = effects.size(), size = values.size();
  std::vector<double> levels;
  double sum = 0, known = 0;
  const auto add = [&](std::size_t i, double sign) {
    if (IsMissing(values[i])) return;
    sum += sign * (values[i] - effects[i % season]);
    known += sign;
  };
  for (std::size_t i = 0; i < size; ++i) {
    add(i, 1);
    if (i >= season) add(i - season, -1);
    if (i + 1 >= season) levels.push_back(known > 0 ? sum / known : levels.empty() ? 0 : levels.back());
  }
  const auto last = static_cast<double>(levels.size() - 1);
  const double slope = last > 0 ? (levels.back() - levels.front()) / last : 0;
  std::vector<double> distances(size);
  for (std::size_t i = 0; i < size; ++i) {
    const double place = static_cast<double>(i) - static_cast<double>(season - 1) / 2;
    const double within = std::clamp(place, 0.0, last);
    distances[i] = values[i] - levels[static_cast<std::size_t>(within)] - (place - within) * slope;
  }
  return distances;
}

struct StepAverages {
  std::vector<double> effects;
  double error = 0;  // sum of squares if each cycle is predicted from the others
};

StepAverages AverageSteps(std::span<const double> distances, std::size_t season) {
  StepAverages averages{std::vector<double>(season)};
  std::vector<double> counts(season);
  for (std::size_t i = 0; i < distances.size(); ++i) {
    if (!IsMissing(distances[i])) averages.effects[i % season] += distances[i], ++counts[i % season];
  }
  for (std::size_t i = 0; i < season; ++i) averages.effects[i] /= std::max(counts[i], 1.0);
  for (std::size_t i = 0; i < distances.size(); ++i) {
    if (IsMissing(distances[i])) continue;
    const double count = counts[i % season];
    const double error =
        count > 1 ? (distances[i] - averages.effects[i % season]) * count / (count - 1) : distances[i];
    averages.error += error * error;
  }
  return averages;
}

double Product(std::span<const double> a, std::span<const double> b) {
  return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

// Subtracts the values of the line that fits best, and returns their mean. The places have a mean of 0.
double RemoveTrend(std::span<double> values, std::span<const double> places) {
  const double mean = std::reduce(values.begin(), values.end()) / static_cast<double>(values.size());
  const double slope = Product(values, places) / Product(places, places);
  for (std::size_t i = 0; i < values.size(); ++i) values[i] -= mean + slope * places[i];
  return mean;
}

// The largest difference between successive known values.
double LargestStep(std::span<const double> values) {
  double largest = 0;
  const double* last = nullptr;
  for (const double& value : values) {
    if (IsMissing(value)) continue;
    if (last) largest = std::max(largest, std::abs(value - *last));
    last = &value;
  }
  return largest;
}

// Whether the distances are small, compared with the range of the values.
bool AreNearlyEqual(std::span<const double> before, std::span<const double> after, double range) {
  constexpr std::size_t kFewest = 6;
  constexpr double kSmall = 0.15;
  double squares = 0;
  for (std::size_t i = 0; i < before.size(); ++i) squares += (after[i] - before[i]) * (after[i] - before[i]);
  return before.size() >= kFewest && std::sqrt(squares / static_cast<double>(before.size())) < kSmall * range;
}

}  // namespace

std::vector<double> SeasonalAverages(std::span<const double> values, std::size_t season) {
  std::vector<double> effects(season);
  for (int round = 0; round < 2; ++round) {
    effects = AverageSteps(DistancesFromLevel(values, effects), season).effects;
  }
  return effects;
}

std::size_t FindSeason(std::span<const double> values, std::span<const std::size_t> seasons) {
  std::vector<std::size_t> possible{1};
  for (const std::size_t season : seasons) {
    if (CanShowSeason(values.size(), season)) possible.push_back(season);
  }
  const std::vector<double> noEffects(std::ranges::max(possible));
  const std::vector<double> distances = DistancesFromLevel(values, noEffects);
  return std::ranges::min(possible, {},
                          [&](std::size_t season) { return AverageSteps(distances, season).error; });
}

bool AreCyclesAlike(std::span<const double> values, std::size_t season) {
  constexpr double kLeast = 3.5;  // squared correlation * number of pairs, so that few must correlate more
  constexpr double kJump = 1.5;   // change of the level, in ranges of the values before and largest steps
  std::vector<double> before, after, places;
  for (std::size_t i = season; i < values.size(); ++i) {
    if (IsMissing(values[i]) || IsMissing(values[i - season])) continue;
    before.push_back(values[i - season]);
    after.push_back(values[i]);
    places.push_back(static_cast<double>(i));
  }
  if (places.empty()) return false;
  const auto pairs = static_cast<double>(places.size());
  const double middle = std::reduce(places.begin(), places.end()) / pairs;
  for (double& place : places) place -= middle;
  const auto [lowest, highest] = std::ranges::minmax(before);
  if (AreNearlyEqual(before, after, highest - lowest)) return true;
  const double change = std::abs(RemoveTrend(after, places) - RemoveTrend(before, places));
  const double product = Product(before, after), ofBefore = Product(before, before);
  // Growth comes in small steps.
  const bool isJump = change > kJump * (highest - lowest) && change < kJump * LargestStep(values);
  return product > 0 && !isJump && product * product * pairs > kLeast * ofBefore * Product(after, after);
}

}  // namespace zolt
