// What a series will be, with limits that hold most of it. The model is chosen for the series.
//
//   const Forecast sales = MakeForecast({units}, {.season = 12, .ahead = 24});
//   sales.predicted[units.size()];  // the first month after those that are known
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "engines/forecast/smoothing.h"

namespace zolt {

struct ForecastOptions {
  std::size_t season = 1;      // steps that it may have, if it helps; 1: none
  std::size_t longSeason = 1;  // tried, too, where there are enough values
  std::size_t ahead = 6;
  double alpha = 0.05;  // the share of values beyond the limits
};

// For each step of the series and those ahead. What a series without enough values doesn't tell is missing,
// and so are steps of the season that never have a value, such as the weekends of office days.
struct Forecast {
  std::vector<double> predicted{}, stdErr{}, lower{}, upper{};
  std::string_view model = "None";
  std::size_t season = 1;  // that it has
  double criterion = 0;    // AICc, by which models are compared: the smallest is the best
};

Forecast MakeForecast(const Series& series, const ForecastOptions& options);

// A series that helps others, on which it goes as far ahead as it is expected to. In gaps it stays as it was.
Helper MakeHelper(std::span<const double> values, const ForecastOptions& options);

}  // namespace zolt
