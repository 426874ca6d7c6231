#include "engines/forecast/forecast.h"

#include <algorithm>
#include <cmath>

#include "engines/forecast/preparation.h"
#include "engines/forecast/series_fit.h"
#include "engines/forecast/writing.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

Forecast MissingForecast(std::size_t steps) {
  Forecast forecast;
  forecast.predicted = forecast.stdErr = forecast.lower = forecast.upper =
      std::vector<double>(steps, kMissing);
  return forecast;
}

}  // namespace

Forecast MakeForecast(const Series& series, const ForecastOptions& options) {
  const std::size_t steps = series.values.size() + options.ahead;
  const PreparedSeries prepared = PrepareSeries(series.values, options);
  if (prepared.known.empty()) return MissingForecast(steps);
  const SeriesFit fit = FitSeries(prepared, series.covariates, options, steps);
  return WriteForecast(prepared, fit, options, steps);
}

Covariate ForecastCovariate(std::span<const double> values, const ForecastOptions& options) {
  const std::size_t known = KnownPart(values).size();
  const Forecast forecast = MakeForecast({values}, options);
  Covariate covariate{{values.begin(), values.end()}, std::vector<double>(forecast.predicted.size())};
  covariate.values.resize(forecast.predicted.size());
  const auto first = std::ranges::find_if(values, [](double value) { return std::isfinite(value); });
  double last = first == values.end() ? 0 : *first, variance = 0;
  for (std::size_t i = 0; i < covariate.values.size(); ++i) {
    const bool isAhead = i >= known;
    const double value = isAhead ? forecast.predicted[i] : values[i];
    if (std::isfinite(value)) last = value;
    if (isAhead && std::isfinite(forecast.stdErr[i])) variance = forecast.stdErr[i] * forecast.stdErr[i];
    covariate.values[i] = last;
    covariate.variances[i] = variance;
  }
  return covariate;
}

}  // namespace zolt
