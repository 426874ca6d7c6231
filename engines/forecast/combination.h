// Combines the forecasts of several models, which are more accurate than those of the best one.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "engines/forecast/fitted_smoother.h"

namespace zolt {

// Returns the models whose forecasts are combined. None if the best one fits exactly, or if there are too few
// values to compare models.
std::vector<const FittedSmoother*> FindComparable(const std::vector<FittedSmoother>& fits,
                                                  const FittedSmoother& best, bool mayHaveTrend);

// Forecasts the median of these models, weighted by their likelihood, or the best model if there are none.
// The variances include the disagreement between the models. `share` is that of `Smoothing::Continue`.
Smoothing::Outlook ForecastSteps(std::span<const FittedSmoother* const> models, const FittedSmoother& best,
                                 std::size_t steps, double share);

}  // namespace zolt
