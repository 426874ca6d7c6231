// Prepares the values of a time series for models.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "engines/forecast/forecast.h"

namespace zolt {

struct PreparedSeries {
  std::span<const double> known;  // up to the last known value
  // For models: without outliers, idle steps, and closures.
  std::vector<double> values{};
  // Steps of the season that are idle never have a value other than 0. Their forecast is 0 or missing.
  std::vector<bool> isIdle{};
  std::vector<double> whileIdle{};
  // The share of the usual value that is left at each step, also of the forecast, in closures that come each
  // year or last.
  std::vector<double> left{};

  std::size_t afterDip = 0;  // where values have recovered from a long dip; 0: none

  // Whether a closure ends the series, other than one that comes each year.
  bool EndsClosed() const { return values.size() < known.size(); }
  // The proportion of steps that have values.
  double ActiveShare() const;
};

// `series` must outlive the result.
PreparedSeries PrepareSeries(std::span<const double> series, const ForecastOptions& options);

// The values up to the last known one. Later steps are forecast, even if covariates are known for them.
std::span<const double> KnownPart(std::span<const double> values);

}  // namespace zolt
