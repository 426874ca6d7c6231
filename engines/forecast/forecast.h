// Forecasts a time series with prediction limits. Smoothing models are selected and combined automatically.
//
//   const Forecast sales = MakeForecast({units}, {.season = 12, .ahead = 24});
//   sales.predicted[units.size()];  // the first month after the known values
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "engines/forecast/smoothing.h"

namespace zolt {

// What to forecast, and how.
struct ForecastOptions {
  std::size_t season = 1;      // length of the seasonal cycle, used if it improves the model; 1: none
  std::size_t longSeason = 1;  // also tried if there are enough values
  double year = 0;             // number of steps in a year, if they are weeks or shorter
  std::optional<std::int32_t> firstDay{};  // date of the first value if steps are days
  std::size_t ahead = 6;
  double alpha = 0.05;     // proportion of values outside the prediction limits
  bool areCounts = false;  // neither forecasts nor limits are negative
};

// Values for each step of the series and of the forecast. They are missing if the series is too short, and
// for steps of the season that never have a value, such as weekends of business days.
struct Forecast {
  std::vector<double> predicted{}, stdErr{}, lower{}, upper{};
  std::string_view model = "None";
  bool isCombined = false;     // median or average of several models, of which `model` is the likeliest
  bool isLastUnusual = false;  // the last known value hardly affects the forecasts
  bool isLow = false;          // the last values are much lower than before, and so are the forecasts
  bool isPartOfDay = false;    // too few values for a daily season, so the forecasts are the same
  bool isRaised = false;       // to 0, only because all values are whole numbers from 0 on
  std::size_t season = 1;      // of the selected model
  double criterion = 0;        // AICc, by which models are compared; smaller is better
};

Forecast MakeForecast(const Series& series, const ForecastOptions& options);

// Prepares a covariate for other series: forecasts it for the steps ahead. In gaps it keeps its last value.
Covariate ForecastCovariate(std::span<const double> values, const ForecastOptions& options);

}  // namespace zolt
