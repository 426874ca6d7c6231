// Fits models to a time series, and chooses those that continue it.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "engines/forecast/preparation.h"
#include "engines/forecast/smoother_selection.h"

namespace zolt {

struct SeriesFit {
  std::unique_ptr<FittedSmoothers> smoothers;
  const FittedSmoother* likeliest = nullptr;
  FittedSmoothers::SlowChoice slow{};  // used instead, or the average of both if it isn't clear
  Jump jump{};                         // models see the series as if it had always had its latest level
  bool isLastUnusual = false;          // the last value hardly affects the models
};

// `steps` is the number of steps of the series and the forecast.
SeriesFit FitSeries(const PreparedSeries& prepared, std::span<const Covariate> covariates,
                    const ForecastOptions& options, std::size_t steps);

}  // namespace zolt
