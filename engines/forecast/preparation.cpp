#include "engines/forecast/preparation.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engines/forecast/outliers.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Finds steps of the season that never have a value other than 0. If many values are missing or 0, that may
// be by chance.
std::vector<bool> FindIdleSteps(std::span<const double> values, std::size_t season) {
  constexpr double kChance = 0.05;
  const auto isActive = [](double value) { return std::isfinite(value) && value != 0; };
  std::vector<bool> isIdle(season, true);
  double active = 0, possible = 0;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (isActive(values[i])) ++active, isIdle[i % season] = false;
  }
  for (std::size_t i = 0; i < values.size(); ++i) possible += !isIdle[i % season];
  const std::size_t cycles = values.size() / season;
  const double gaps = 1 - (active + 1) / (possible + 2), byChance = std::pow(gaps, cycles);
  // Of the many steps of a long season, some are always idle by chance, and sometimes one of a short season.
  const auto idle = static_cast<double>(std::ranges::count(isIdle, true));
  const bool areFew = idle < 0.9 + 2 * byChance * static_cast<double>(season);
  if (cycles < 2 || active == 0 || byChance > kChance || areFew) isIdle.assign(season, false);
  return isIdle;
}

}  // namespace

double PreparedSeries::ActiveShare() const {
  return static_cast<double>(std::ranges::count(isIdle, false)) / static_cast<double>(isIdle.size());
}

PreparedSeries PrepareSeries(std::span<const double> series, const ForecastOptions& options) {
  PreparedSeries prepared{.known = KnownPart(series)};
  const std::size_t size = prepared.known.size();
  const bool isLong = size / 2 >= options.longSeason && options.longSeason > 1;
  const std::size_t season = isLong ? options.longSeason : options.season;
  prepared.isIdle = FindIdleSteps(prepared.known, season);
  prepared.whileIdle.assign(season, kMissing);
  std::vector<double>& values = prepared.values;
  values.assign(prepared.known.begin(), prepared.known.end());
  for (std::size_t i = 0; i < size; ++i) {
    if (prepared.isIdle[i % season] && values[i] == 0)
      prepared.whileIdle[i % season] = 0, values[i] = kMissing;
  }
  prepared.left.assign(series.size() + options.ahead, 1);
  values.resize(RemoveClosures(values, season, options.year, prepared.left));
  prepared.afterDip = RemoveDip(values, season, options.year);
  RemoveOutliers(values, std::array{options.season, options.longSeason});
  return prepared;
}

std::span<const double> KnownPart(std::span<const double> values) {
  while (!values.empty() && !std::isfinite(values.back())) values = values.first(values.size() - 1);
  return values;
}

}  // namespace zolt
