#include "engines/forecast/series_fit.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "host/api/missing.h"

namespace zolt {
namespace {

using Fit = std::function<std::unique_ptr<FittedSmoothers>(std::span<const double>)>;

// Whether other values show what a usual last value is. After constant ones, it may be a new price that
// lasts.
bool CanLastBeUnusual(std::span<const double> values) {
  constexpr std::size_t kFewest = 6;
  constexpr double kRounding = 1e-12;  // of means and sums
  std::size_t known = 1;
  double low = HUGE_VAL, high = -HUGE_VAL;
  for (const double value : values.first(values.size() - 1)) {
    if (!std::isfinite(value)) continue;
    low = std::min(low, value);
    high = std::max(high, value);
    ++known;
  }
  return known >= kFewest && high - low > kRounding * std::max(std::abs(low), std::abs(high));
}

// If the error of the last value is much larger than all others, returns a usual value on the same side of
// the expected one. The model may have been fitted without the last value.
std::optional<double> ReplaceUnusual(std::span<const double> values, const FittedSmoother& fit) {
  constexpr double kMuch = 1.5;
  const ScaledValues& scaled = *fit.scaled;
  double expected = 0;
  std::vector<double> errors;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (!std::isfinite(values[i])) continue;
    expected = scaled.middle + scaled.scale * fit.smoothing->Expected()[i];
    if (fit.model->ofLogs) expected = std::exp(expected);
    errors.push_back(values[i] - expected);
  }
  const double rounding = scaled.rounding * scaled.scale * (fit.model->ofLogs ? expected : 1);
  const auto isLastUnusual = [&](std::span<const double> all) {
    return std::abs(all.back()) > std::max(kMuch * LargestOf(all.first(all.size() - 1)), rounding);
  };
  const std::span<const double> others = std::span(errors).first(errors.size() - 1);
  const double error = errors.back();
  // Two such errors in a row are growth, or a new level.
  const bool isSecond = isLastUnusual(others) && std::signbit(others.back()) == std::signbit(error);
  if (!isLastUnusual(errors) || isSecond) return {};
  return expected + std::copysign(LargestOf(others) / 2, error);
}

// Fits the models again without the last value if that is unusual.
void IgnoreUnusualLast(std::span<const double> values, const Fit& fit, SeriesFit& found) {
  const auto isUnusual = [&](const FittedSmoother& its) { return ReplaceUnusual(values, its).has_value(); };
  // After an unusual December, the best model may have no season, and large errors in every December.
  const auto isUnusualInSeason = [&](const FittedSmoother& its) {
    return its.model->isSeasonal && isUnusual(its);
  };
  found.isLastUnusual = isUnusual(found.smoothers->Best());
  if (!found.isLastUnusual && std::ranges::none_of(found.smoothers->All(), isUnusualInSeason)) return;
  std::vector<double> usual(values.begin(), values.end());
  usual.back() = kMissing;  // so that the expected value doesn't depend on the unusual one
  std::unique_ptr<FittedSmoothers> others = fit(usual);
  if (const std::optional<double> instead = ReplaceUnusual(values, others->Best())) {
    found.isLastUnusual = true;
    usual.back() = *instead;
    others = fit(usual);
  }
  if (found.isLastUnusual) found.smoothers = std::move(others);
}

}  // namespace

SeriesFit FitSeries(const PreparedSeries& prepared, std::span<const Covariate> covariates,
                    const ForecastOptions& options, std::size_t steps) {
  std::vector<double> values = prepared.values;
  const auto known = static_cast<std::size_t>(
      std::ranges::count_if(values, [](double value) { return std::isfinite(value); }));
  // As many covariates as values would explain all of them by chance and suggest a forecast without errors.
  constexpr std::size_t kOtherParameters = 4;  // level, its weight, variance, and one degree of freedom
  if (known <= covariates.size() + kOtherParameters) covariates = {};
  const Fit fit = [&](std::span<const double> some) {
    return std::make_unique<FittedSmoothers>(Series{some, covariates}, options, steps);
  };
  SeriesFit found{.smoothers = fit(values)};
  found.jump = found.smoothers->FindJump(prepared.afterDip);
  if (found.jump.begin > 0) {
    found.jump.Apply(values);
    found.smoothers = fit(values);
  }
  if (!prepared.EndsClosed() && std::isfinite(values.back()) && CanLastBeUnusual(values))
    IgnoreUnusualLast(values, fit, found);
  found.likeliest = &found.smoothers->BestAhead();
  found.slow = found.smoothers->FindSlow(*found.likeliest, options);
  return found;
}

}  // namespace zolt
