// Writes the forecast of fitted models, in the unit of the series.
#pragma once

#include <cstddef>

#include "engines/forecast/preparation.h"
#include "engines/forecast/series_fit.h"

namespace zolt {

// `steps` is the number of steps of the series and the forecast.
Forecast WriteForecast(const PreparedSeries& prepared, const SeriesFit& fit, const ForecastOptions& options,
                       std::size_t steps);

}  // namespace zolt
