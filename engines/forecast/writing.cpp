#include "engines/forecast/writing.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <vector>

#include "engines/forecast/combination.h"
#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"

namespace zolt {
namespace {

// Writes expected values and limits of a model into a forecast.
class ForecastWriter {
 public:
  ForecastWriter(const FittedSmoother& itsFit, const ModelErrors& errors, double alpha, Forecast& itsForecast)
      : fit(itsFit), forecast(itsForecast), areRelative(errors.areRelative) {
    const double known = static_cast<double>(fit.scaled->known), free = DegreesOfFreedom(fit);
    if (known > 1) error = std::sqrt(MeanSquare(errors.ofKnown) * known / free);
    zqt(&quantile, alpha / 2, free);
    quantile = -quantile;
  }

  void Add(double expected, double variance, double fromCovariates = 0) {
    const auto& [values, middle, scale, rounding, logDerivative, known] = *fit.scaled;
    const double value = middle + scale * expected;
    const double unit = areRelative ? std::abs(value) : scale;
    const double deviation =
        IsMissing(error) ? kMissing
                         : std::hypot(unit * error * std::sqrt(variance), scale * std::sqrt(fromCovariates));
    const double ends[] = {value - quantile * deviation, value + quantile * deviation};
    if (!fit.model->ofLogs) return Put(value, deviation, ends[0], ends[1]);
    const double squared = deviation * deviation;
    Put(std::exp(value), std::exp(value + squared / 2) * std::sqrt(std::expm1(squared)), std::exp(ends[0]),
        std::exp(ends[1]));
  }

 private:
  void Put(double value, double deviation, double low, double high) {
    const auto known = [](double number) { return std::isfinite(number) ? number : kMissing; };
    forecast.predicted.push_back(known(value));
    forecast.stdErr.push_back(known(deviation));
    forecast.lower.push_back(known(low));
    forecast.upper.push_back(known(high));
  }

  const FittedSmoother& fit;
  Forecast& forecast;
  const bool areRelative;
  double error = kMissing;     // unknown with a single value
  double quantile = kMissing;  // of Student's t distribution, for the prediction limits
};

// Writes the forecast of this model, combined with others if it is the likeliest one.
Forecast ForecastWith(const FittedSmoother& best, const PreparedSeries& prepared, const SeriesFit& fit,
                      const ForecastOptions& options, std::size_t steps) {
  Forecast forecast{.model = best.model->name, .season = best.season, .criterion = best.criterion};
  const std::size_t size = prepared.values.size();
  const ModelErrors errors = ErrorsOf(best);
  const double growth = errors.Growth();
  ForecastWriter writer(best, errors, options.alpha, forecast);
  for (const double expected : best.smoothing->Expected()) writer.Add(expected, 1);
  fit.jump.Undo(forecast);
  // Models with a trend continue what may be an outlier or a part of the season.
  const bool hasSeasons = options.season <= 1 || size / 2 >= options.season;
  const bool mayHaveTrend =
      best.model->hasTrend ||
      (hasSeasons && !errors.HaveJump() && !errors.HaveOutlierAmong((errors.ofKnown.size() + 3) / 4));
  std::vector<const FittedSmoother*> comparable;
  if (&best == fit.likeliest) comparable = FindComparable(fit.smoothers->All(), best, mayHaveTrend);
  forecast.isCombined = comparable.size() > 1;
  const Smoothing::Outlook ahead = ForecastSteps(comparable, best, steps - size, prepared.ActiveShare());
  for (std::size_t i = 0; i < ahead.values.size(); ++i) {
    writer.Add(ahead.values[i], growth * ahead.variances[i], ahead.fromCovariates[i]);
  }
  return forecast;
}

// Replaces the forecasts by their averages with others, including those of known values.
void Average(Forecast& forecast, const Forecast& other) {
  forecast.isCombined = true;
  for (const auto part : {&Forecast::predicted, &Forecast::stdErr, &Forecast::lower, &Forecast::upper}) {
    for (std::size_t i = 0; i < (forecast.*part).size(); ++i) {
      (forecast.*part)[i] = std::midpoint((forecast.*part)[i], (other.*part)[i]);
    }
  }
}

// Replaces negative numbers by 0. Returns whether that changes forecasts of whole numbers after the known
// ones.
bool RaiseToZero(Forecast& forecast, std::size_t known) {
  constexpr double kWouldBeWhole = -0.5;
  const auto ahead = std::span(forecast.predicted).subspan(known);
  const bool matters = std::ranges::any_of(ahead, [](double value) { return value <= kWouldBeWhole; });
  for (const auto part : {&Forecast::predicted, &Forecast::lower, &Forecast::upper}) {
    for (double& value : forecast.*part) value = std::max(value, 0.0);
  }
  return matters;
}

// Reduces the forecast of a step to this share.
void Reduce(Forecast& forecast, std::size_t i, double share) {
  for (const auto part : {&Forecast::predicted, &Forecast::stdErr, &Forecast::lower, &Forecast::upper}) {
    double& value = (forecast.*part)[i];
    if (!IsMissing(value)) value = share == 0 ? 0 : value * share;
  }
}

// Whether no value is negative, and many are nearly 0, such as solar power at night, or rain.
bool EndAtZero(std::span<const double> values) {
  constexpr double kMany = 0.1, kNearly = 0.02;
  double known = 0, least = 0, largest = 0;
  for (const double value : values) {
    if (!std::isfinite(value)) continue;
    least = std::min(least, value), largest = std::max(largest, value), ++known;
  }
  const auto low = std::ranges::count_if(values, [&](double value) { return value <= kNearly * largest; });
  return least == 0 && low > 1 && static_cast<double>(low) >= kMany * known;
}

// Whether all values are whole numbers from 0 on, such as numbers of errors, but also some temperatures.
bool MayBeCounts(std::span<const double> values) {
  return std::ranges::all_of(values, [](double value) {
    return !std::isfinite(value) || (value >= 0 && value == std::floor(value));
  });
}

}  // namespace

Forecast WriteForecast(const PreparedSeries& prepared, const SeriesFit& fit, const ForecastOptions& options,
                       std::size_t steps) {
  const auto forecastWith = [&](const FittedSmoother& best) {
    return ForecastWith(best, prepared, fit, options, steps);
  };
  Forecast forecast = forecastWith(fit.slow.isClear ? *fit.slow.model : *fit.likeliest);
  if (fit.slow.model && !fit.slow.isClear) Average(forecast, forecastWith(*fit.slow.model));
  const std::span<const double> known = prepared.known;
  forecast.isLow = prepared.EndsClosed() && prepared.left[known.size() - 1] < 1;
  forecast.isLastUnusual = fit.isLastUnusual || (prepared.EndsClosed() && !forecast.isLow);
  forecast.isPartOfDay = fit.smoothers->ArePartOfDay();
  for (std::size_t i = 0; i < steps; ++i) {
    if (prepared.left[i] < 1) Reduce(forecast, i, prepared.left[i]);
    const std::size_t place = i % prepared.isIdle.size();
    if (!prepared.isIdle[place]) continue;
    forecast.predicted[i] = forecast.stdErr[i] = forecast.lower[i] = forecast.upper[i] =
        prepared.whileIdle[place];
  }
  const bool endsAtZero = options.areCounts || EndAtZero(known);
  if (endsAtZero || MayBeCounts(known))
    forecast.isRaised = RaiseToZero(forecast, known.size()) && !endsAtZero;
  return forecast;
}

}  // namespace zolt
