#include "engines/forecast/forecast.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <optional>
#include <set>
#include <utility>

#include "engines/forecast/outliers.h"
#include "engines/forecast/season.h"
#include "host/api/calendar.h"
#include "host/api/missing.h"
#include "numeric/distributions/f_distribution.h"

namespace zolt {
namespace {

// A kind of exponential smoothing model.
struct Model {
  std::string_view name;
  bool hasTrend, isDamped, isSeasonal;
  bool ofLogs;  // multiplicative season and errors
};
constexpr Model kModels[] = {
    {"Level", false, false, false, false},
    {"Level, trend", true, false, false, false},
    {"Level, damped trend", true, true, false, false},
    {"Level, season", false, false, true, false},
    {"Level, trend, season", true, false, true, false},
    {"Level, damped trend, season", true, true, true, false},
    {"Logarithms: level, season", false, false, true, true},
    {"Logarithms: level, trend, season", true, false, true, true},
    {"Logarithms: level, damped trend, season", true, true, true, true},
};

// Values scaled to a range around 0, whatever their unit.
struct ScaledValues {
  std::vector<double> values;
  double middle = 0, scale = 1;
  double rounding = 0;       // error level that counts as an exact fit
  double logDerivative = 0;  // log of the Jacobian, so that likelihoods refer to the original series
  std::size_t known = 0;

  ScaledValues(std::span<const double> series, bool ofLogs) : values(series.begin(), series.end()) {
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (double& value : values) {
      if (!std::isfinite(value)) value = kMissing;  // nothing can be derived from it
      if (IsMissing(value)) continue;
      if (ofLogs) logDerivative += value = std::log(value);
      low = std::min(low, value);
      high = std::max(high, value);
      ++known;
    }
    if (known == 0) return;
    middle = low / 2 + high / 2;
    if (high > low) scale = high / 2 - low / 2;
    if (!(scale > 0)) scale = 1;
    for (double& value : values) {
      if (!IsMissing(value)) value = (value - middle) / scale;
    }
    constexpr double kOfSearch = 1e-8, kOfNumbers = 1e-15;
    rounding = kOfSearch + kOfNumbers * std::max(std::abs(low), std::abs(high)) / scale;
    logDerivative += static_cast<double>(known) * std::log(scale);
  }
};

// Whether there are enough values for a model.
bool HasEnoughValues(const Model& model, std::size_t known, const Series& series, std::size_t season) {
  constexpr std::size_t kFewestForTrend = 5;
  if (model.hasTrend && known < kFewestForTrend) return false;
  return !model.isSeasonal || (season > 1 && CanShowSeason(series.values.size(), season));
}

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

// A model fitted to the series, with the criterion by which models are compared.
struct FittedSmoother {
  const Model* model;
  std::size_t season;
  const ScaledValues* scaled;
  std::unique_ptr<Smoothing> smoothing;
  double criterion;
};

// Returns the AICc, up to a constant that is the same for all models.
double Criterion(const Smoothing& smoothing, const ScaledValues& scaled) {
  const auto n = static_cast<double>(scaled.known);
  const auto parameters = static_cast<double>(smoothing.Parameters() + 1);  // including the variance
  const double rounding = n * scaled.rounding * scaled.rounding;
  // So few values can't distinguish models, unless one has enough of them and fits exactly.
  const bool isExact = n >= parameters && smoothing.SumOfSquares() <= rounding;
  if (n <= parameters + 1 && !isExact) return HUGE_VAL;
  return n * std::log(smoothing.SumOfSquares() + rounding) + 2 * scaled.logDerivative +
         2 * parameters * n / std::max(n - parameters - 1, 1.0);
}

// Of the errors; at least 1.
double DegreesOfFreedom(const FittedSmoother& fit) {
  const std::size_t known = fit.scaled->known, parameters = fit.smoothing->Parameters();
  return known > parameters ? static_cast<double>(known - parameters) : 1;
}

double Variance(const FittedSmoother& fit) { return fit.smoothing->SumOfSquares() / DegreesOfFreedom(fit); }

// The logarithm of the variance in the unit of the series, to compare a model of logarithms with others. The
// largest error doesn't count, since it may come from a jump.
double LogVariance(const FittedSmoother& fit) {
  const ScaledValues& scaled = *fit.scaled;
  double largest = 0;
  for (std::size_t i = 0; i < scaled.values.size(); ++i) {
    const double error = scaled.values[i] - fit.smoothing->Expected()[i];
    if (!IsMissing(error)) largest = std::max(largest, error * error);
  }
  const double others = std::max(fit.smoothing->SumOfSquares() - largest, 0.0) / DegreesOfFreedom(fit);
  return std::log(others) + 2 * scaled.logDerivative / static_cast<double>(scaled.known);
}

// The variance of new errors, which also come from the estimated parameters (Akaike's final prediction
// error).
double VarianceAhead(const FittedSmoother& fit) {
  const auto parameters = static_cast<double>(fit.smoothing->Parameters());
  return Variance(fit) * (1 + parameters / static_cast<double>(fit.scaled->known));
}

// Whether nothing but rounding separates the series from the model.
bool IsExact(const FittedSmoother& fit) {
  const double rounding = fit.scaled->rounding;
  return !(Variance(fit) > rounding * rounding);
}

double MeanSquare(std::span<const double> errors) {
  return std::inner_product(errors.begin(), errors.end(), errors.begin(), 0.0) /
         static_cast<double>(errors.size());
}

double LargestOf(std::span<const double> errors) {
  double largest = 0;
  for (const double error : errors) largest = std::max(largest, std::abs(error));
  return largest;
}

// One-step-ahead errors of a model.
struct Errors {
  std::vector<double> ofKnown{};
  bool areRelative = false;  // relative to the expected value

  // The ratio of recent to overall variance, at least 1: larger errors may persist, while smaller ones are
  // less certain to. A single outlier among many errors is ignored.
  double Growth() const {
    constexpr std::ptrdiff_t kMany = 5;
    std::vector<double> all = ofKnown;
    const auto lateOf = [&all] { return std::ssize(all) - std::ssize(all) * 3 / 4; };
    const auto largest = std::ranges::max_element(all, {}, [](double error) { return std::abs(error); });
    if (lateOf() >= kMany && all.end() - largest <= lateOf()) all.erase(largest);
    const double mean = MeanSquare(all);
    const std::span<const double> late = std::span(all).last(static_cast<std::size_t>(lateOf()));
    return mean > 0 ? std::max(1.0, MeanSquare(late) / mean) : 1;
  }

  // Whether a single error is more than twice as large as all others, as after a jump to a new level.
  bool HaveJump() const {
    std::vector<double> largest{0, 0};
    for (const double error : ofKnown) {
      largest[1] = std::max(largest[1], std::abs(error));
      if (largest[1] > largest[0]) std::swap(largest[0], largest[1]);
    }
    return largest[0] > 2 * largest[1];
  }

  // Whether one of the latest errors is more than `ratio` times as large as all before.
  bool HaveOutlierAmong(std::size_t latest, double ratio = 2) const {
    const std::span<const double> all = ofKnown;
    const std::size_t before = all.size() - std::min(latest, all.size());
    return LargestOf(all.subspan(before)) > ratio * LargestOf(all.first(before));
  }
};

// Chooses absolute or relative errors by their likelihood.
Errors ErrorsOf(const FittedSmoother& fit) {
  const ScaledValues& scaled = *fit.scaled;
  Errors absolute, relative{.areRelative = true};
  double logs = 0;  // NaN if an expected value is negative, and comparisons are false then
  for (std::size_t i = 0; i < scaled.values.size(); ++i) {
    if (IsMissing(scaled.values[i])) continue;
    const double expected = fit.smoothing->Expected()[i];
    const double whole = scaled.middle / scaled.scale + expected;
    absolute.ofKnown.push_back(scaled.values[i] - expected);
    relative.ofKnown.push_back(absolute.ofKnown.back() / whole);
    logs += std::log(whole);
  }
  const double square = MeanSquare(absolute.ofKnown);
  if (fit.model->ofLogs || square <= scaled.rounding * scaled.rounding) return absolute;
  const double share = MeanSquare(relative.ofKnown);
  const double ofRelative = std::log(share) + 2 * logs / static_cast<double>(scaled.known);
  // Relative errors must be smaller than the values themselves.
  return share < 1 && ofRelative < std::log(square) ? relative : absolute;
}

// A forecast with its weight.
struct WeightedValue {
  double value, weight;
};

// Sorts the values, and interpolates between those around the middle of the total weight, so that small
// changes of the weights have small effects.
double WeightedMedian(std::span<WeightedValue> values) {
  std::ranges::sort(values, {}, &WeightedValue::value);
  double middle = 0;
  for (const WeightedValue& each : values) middle += each.weight / 2;
  double place = values.front().weight / 2;  // the weight up to the middle of a value
  for (std::size_t i = 1; i < values.size() && place < middle; ++i) {
    const WeightedValue &before = values[i - 1], &each = values[i];
    const double distance = (before.weight + each.weight) / 2;
    if (place + distance >= middle)
      return before.value + (each.value - before.value) * (middle - place) / distance;
    place += distance;
  }
  return place < middle ? values.back().value : values.front().value;
}

// Returns the models whose forecasts are combined. None if the best one fits exactly, or if there are too few
// values to compare models.
std::vector<const FittedSmoother*> FindComparable(const std::vector<FittedSmoother>& fits,
                                                  const FittedSmoother& best, bool mayHaveTrend) {
  std::vector<const FittedSmoother*> comparable;
  if (IsExact(best)) return comparable;
  for (const FittedSmoother& fit : fits) {
    if (fit.model->hasTrend && !mayHaveTrend) continue;
    // Logarithms can't be compared with values.
    if (fit.scaled == best.scaled && fit.criterion < HUGE_VAL) comparable.push_back(&fit);
  }
  return comparable;
}

// Forecasts the median of these models, weighted by their likelihood, or the best model if there are none.
// The variances include the disagreement between the models. Their geometric mean limits the effect of
// extreme models.
Smoothing::Outlook ForecastSteps(std::span<const FittedSmoother* const> models, const FittedSmoother& best,
                                 std::size_t steps, double share) {
  // Likelihoods assume independent errors of constant variance. Real errors distinguish models less well.
  constexpr double kWeightOfLikelihood = 0.05;
  Smoothing::Outlook ahead = best.smoothing->Continue(steps, share);
  if (models.empty()) return ahead;
  std::vector<Smoothing::Outlook> all;
  std::vector<double> weights;
  for (const FittedSmoother* const model : models) {
    all.push_back(model->smoothing->Continue(steps, share));
    weights.push_back(std::exp(kWeightOfLikelihood * (best.criterion - model->criterion) / 2));
  }
  const double weight = std::reduce(weights.begin(), weights.end()), variance = Variance(best);
  std::vector<WeightedValue> values(models.size());
  for (std::size_t i = 0; i < steps; ++i) {
    for (std::size_t k = 0; k < models.size(); ++k) values[k] = {all[k].values[i], weights[k]};
    const double median = WeightedMedian(values);
    double logs = 0;
    for (std::size_t k = 0; k < models.size(); ++k) {
      const double apart = all[k].values[i] - median;
      logs +=
          weights[k] * std::log((VarianceAhead(*models[k]) * all[k].variances[i] + apart * apart) / variance);
    }
    ahead.values[i] = median;
    ahead.variances[i] = std::exp(logs / weight);
  }
  return ahead;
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

// Writes expected values and limits of a model into a forecast.
class ForecastWriter {
 public:
  ForecastWriter(const FittedSmoother& itsFit, const Errors& errors, double alpha, Forecast& itsForecast)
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

// A change of the level that lasts. The season grows with the level if that explains the values better.
struct Jump {
  std::size_t begin = 0;
  double factor = 1, height = 0;

  // Gives earlier values the new level.
  void Apply(std::span<double> values) const {
    for (double& value : values.first(begin)) {
      if (!IsMissing(value)) value = value * factor + height;
    }
  }
  void Undo(Forecast& forecast) const {
    for (const auto part : {&Forecast::predicted, &Forecast::lower, &Forecast::upper}) {
      for (double& value : std::span(forecast.*part).first(begin)) {
        if (!IsMissing(value)) value = (value - height) / factor;
      }
    }
    for (double& error : std::span(forecast.stdErr).first(begin)) {
      if (!IsMissing(error)) error /= factor;
    }
  }
};

// Fits each kind of model for which there are enough values.
class FittedSmoothers {
 public:
  // `itsSteps` is the number of steps of the series and the forecast.
  FittedSmoothers(const Series& itsSeries, const ForecastOptions& options, std::size_t itsSteps)
      : series(itsSeries),
        steps(itsSteps),
        plain(series.values, false),
        patterns(1, {series.covariates.begin(), series.covariates.end()}) {
    const auto isPositive = [](double value) { return IsMissing(value) || value > 0; };
    if (options.season > 1 && std::ranges::all_of(series.values, isPositive)) {
      logs.emplace(series.values, true);
    }
    // If steps are shorter than an hour, a model without season is the best one for the next step, but not
    // for the next day. So the season isn't selected by the criterion.
    const bool isShort = options.longSeason > kLongestExactSeason;
    std::size_t season =
        isShort ? FindSeason(plain.values, std::array{options.season, options.longSeason}) : options.season;
    const bool canCompare = isShort || series.values.size() > 2 * season;  // by the criterion
    const bool isShown = CanShowSeason(series.values.size(), season);
    if (!canCompare && !(isShown && AreCyclesAlike(plain.values, season))) season = 1;
    const bool isOnce = season == 1 && series.values.size() / 2 < options.season;
    if (isOnce && AddWave(options.season)) return;
    // Few values can't determine the weights of a trend, and parts of a day rise or fall with its hours.
    constexpr std::size_t kFew = 10;
    arePartOfDay = isOnce && options.longSeason > options.season;
    if (arePartOfDay || (options.season <= 1 && plain.known < kFew)) {
      arePartOfDay ? Add(kModels[0], 1) : AddLevelOrLine();
      return;
    }
    for (const Model& model : kModels) {
      if (isShort && season > 1 && !model.isSeasonal) continue;
      if (!model.ofLogs || logs) Add(model, model.isSeasonal ? season : 1);
    }
    const bool isSeen = IsSeenInFewCycles(season);
    if (isSeen || !canCompare) {
      std::erase_if(all, [isSeen](const FittedSmoother& fit) { return fit.model->isSeasonal != isSeen; });
    }
    if (isShort || options.longSeason <= 1) return;
    const FittedSmoother& likeliest = Likeliest(true);
    if (likeliest.model->isSeasonal && likeliest.criterion < HUGE_VAL)
      Add(*likeliest.model, options.longSeason);
  }

  // Whether there are too few values for a daily season, so that there is only a level.
  bool ArePartOfDay() const { return arePartOfDay; }
  const std::vector<FittedSmoother>& All() const { return all; }
  const FittedSmoother& Best() const {
    return *std::ranges::min_element(all, {}, &FittedSmoother::criterion);
  }
  // Returns the best model to continue the series. Two unusual values at its end aren't a trend yet: the
  // latest periods may be incomplete.
  const FittedSmoother& BestAhead() const {
    const auto withoutTrend = [](const FittedSmoother& fit) {
      return fit.model->hasTrend ? HUGE_VAL : fit.criterion;
    };
    const FittedSmoother &best = Best(), &other = *std::ranges::min_element(all, {}, withoutTrend);
    const bool isNewTrend = best.model->hasTrend && !IsExact(best) && ErrorsOf(best).HaveOutlierAmong(2, 1) &&
                            ErrorsOf(other).HaveOutlierAmong(2);
    return isNewTrend ? other : best;
  }

  // Finds a single clear jump, with a season before and after it. Models can't tell it from a level that
  // always changes much.
  Jump FindJump() const {
    constexpr std::size_t kFewest = 6;
    constexpr double kClearly = 10;  // difference of the criterion
    const FittedSmoother& best = Best();
    const std::size_t size = plain.values.size(), enough = std::max(kFewest, best.season);
    std::vector<double> errors(size);
    for (std::size_t i = 0; i < size; ++i) {
      const double error = best.scaled->values[i] - best.smoothing->Expected()[i];
      if (!IsMissing(error)) errors[i] = std::abs(error);
    }
    const auto largest = std::ranges::max_element(errors);
    const auto begin = static_cast<std::size_t>(largest - errors.begin());
    const double ofJump = std::exchange(*largest, 0.0), ofOthers = std::ranges::max(errors);
    if (!(ofJump > 2 * ofOthers) || begin < enough || begin + enough > size) return {};
    std::vector<Covariate> covariates(series.covariates.begin(), series.covariates.end());
    Covariate& after =
        covariates.emplace_back(Covariate{std::vector<double>(size), std::vector<double>(size)});
    Jump jump;
    double least = best.criterion - kClearly;
    for (const bool lasts : {true, false}) {  // or fades, as after a campaign or an outage
      if (!lasts && jump.begin == 0) break;
      for (std::size_t i = begin; i < size; ++i)
        after.values[i] = lasts ? 1 : static_cast<double>(size - i) / static_cast<double>(size - begin);
      for (const Model& model : kModels) {
        // The season is that of the best model, which may have none.
        if (!model.isSeasonal || model.isDamped || (model.ofLogs && !logs)) continue;
        const ScaledValues& scaled = model.ofLogs ? *logs : plain;
        Smoothing smoothing({scaled.values, covariates}, {.hasTrend = model.hasTrend, .season = best.season});
        smoothing.Fit();
        // Without errors, nothing tells how much the new level will vary.
        const double rounding = static_cast<double>(scaled.known) * scaled.rounding * scaled.rounding;
        if (smoothing.SumOfSquares() <= rounding) return {};
        const double criterion = Criterion(smoothing, scaled);
        if (!(criterion < least)) continue;
        if (!lasts) return {};
        least = criterion;
        const double height = smoothing.LastCoefficient() * scaled.scale;
        jump = model.ofLogs ? Jump{.begin = begin, .factor = std::exp(height)}
                            : Jump{.begin = begin, .height = height};
      }
    }
    return jump;
  }

  // A model with slow states that would have forecast so many steps better than the likeliest one. The next
  // value often resembles the last one, but the next day, week or year the average of previous ones. So do
  // values after a trend that only was a part of a cycle.
  struct SlowChoice {
    const FittedSmoother* model = nullptr;
    bool isClear = false;  // not by chance
  };
  SlowChoice FindSlow(const FittedSmoother& likeliest, const ForecastOptions& options) {
    constexpr double kBetter = 0.9;
    constexpr double kChance = 0.7;    // what chance can do in a single period of so many steps
    constexpr double kSimpler = 0.95;  // models with fewer components are preferred
    constexpr double kGiant = 30;      // only a giant before causes such errors, and useless limits
    const std::size_t size = series.values.size();
    const bool hasYears = options.year > 0 && static_cast<double>(size) >= options.year;
    const std::size_t first = hasYears ? size * 2 / 3 : size / 2;
    const std::size_t ahead = std::min(steps - size, (size - first) / 3);
    if ((options.year == 0 && !likeliest.model->hasTrend) || IsExact(likeliest) || ahead == 0) return {};
    if (hasYears) AddWaves(options.year, 2);
    if (options.firstDay && CanShowSeason(first, kLongestMonth)) AddMonth(*options.firstDay);
    double least = HUGE_VAL;
    std::size_t pattern = 0;
    const auto compare = [&](std::size_t season, std::size_t itsPattern, const SlowWeights& weights) {
      FittedSmoother fit = MakeSlow(season, itsPattern, weights);
      const double error = MeanSquareAhead(fit, first, ahead);
      if (error < kSimpler * least) least = error, slow = std::move(fit), pattern = itsPattern;
    };
    // The components first, and then the weights.
    for (const std::size_t season : std::set{std::size_t{1}, options.season, options.longSeason}) {
      if (season > 1 && !CanShowSeason(first, season)) continue;
      for (std::size_t i = 0; i < patterns.size(); ++i) compare(season, i, {0.01, 0.05});
    }
    if (!slow.smoothing) return {};  // nothing could be compared, since many values are missing
    for (const SlowWeights& weights : {SlowWeights{1e-4, 0}, {0.02, 0.2}})
      compare(slow.season, pattern, weights);
    const double ratio = least / MeanSquareAhead(likeliest, first, ahead);
    if (!(ratio < kBetter)) return {};
    slow.smoothing->Smooth();
    if (Variance(slow) * plain.scale * plain.scale > kGiant * least) return {};
    slow.criterion = Criterion(*slow.smoothing, plain);
    const double independent = static_cast<double>(size - first) / static_cast<double>(ahead);
    return {&slow, ratio < 1 - kChance / std::sqrt(independent)};
  }

 private:
  static constexpr std::size_t kLongestMonth = 31;

  // Adds a pattern for a season: a wave of its length, one of half the length, and so on.
  void AddWaves(double season, int count) {
    std::vector<Covariate>& pattern = patterns.emplace_back(patterns.front());
    for (int waves = 1; waves <= count; ++waves) {
      Covariate sine{{}, std::vector<double>(steps)}, cosine = sine;
      for (std::size_t i = 0; i < steps; ++i) {
        const double angle = 2 * std::numbers::pi * waves * static_cast<double>(i) / season;
        sine.values.push_back(std::sin(angle));
        cosine.values.push_back(std::cos(angle));
      }
      pattern.push_back(std::move(sine));
      pattern.push_back(std::move(cosine));
    }
  }

  // Adds the effects of the days of a month, since months have different lengths.
  void AddMonth(std::int32_t firstDay) {
    std::vector<Covariate>& pattern = patterns.emplace_back(patterns.front());
    const std::size_t before = pattern.size();
    for (std::size_t day = 0; day < kLongestMonth; ++day)
      pattern.push_back({std::vector<double>(steps), std::vector<double>(steps)});
    for (std::size_t i = 0; i < steps; ++i) {
      const std::int32_t day = CalendarDateOf(firstDay + static_cast<std::int32_t>(i)).day;
      pattern[before + static_cast<std::size_t>(day) - 1].values[i] = 1;
    }
  }

  // Of the level and of the season.
  using SlowWeights = std::pair<double, double>;

  FittedSmoother MakeSlow(std::size_t season, std::size_t pattern, const SlowWeights& weights) const {
    const bool isSeasonal = season > 1 || pattern > 0;
    const SmoothingShape shape{.season = season, .usesAverages = true};
    auto smoothing = std::make_unique<Smoothing>(Series{plain.values, patterns[pattern]}, shape);
    smoothing->SetWeights(weights.first, weights.second);
    return {std::ranges::find(kModels, isSeasonal, &Model::isSeasonal), season, &plain, std::move(smoothing),
            HUGE_VAL};
  }

  static double MeanSquareAhead(const FittedSmoother& fit, std::size_t known, std::size_t steps) {
    const ScaledValues& scaled = *fit.scaled;
    return fit.smoothing->MeanSquareAhead(known, steps, [&](double value) {
      const double whole = scaled.middle + scaled.scale * value;
      return fit.model->ofLogs ? std::exp(whole) : whole;
    });
  }

  // Whether up to four cycles resemble each other, and a season reduces the errors. The criterion ignores
  // even an obvious season then, because it expects too much of so many parameters.
  bool IsSeenInFewCycles(std::size_t season) const {
    constexpr std::size_t kFew = 4, kWeights = 2;  // of level and season
    const std::size_t parameters = season + kWeights + series.covariates.size();
    return series.values.size() <= kFew * season && plain.known > parameters &&
           LogVariance(Likeliest(true)) < LogVariance(Likeliest(false)) &&
           FindSeason(plain.values, std::array{season}) > 1 && AreCyclesAlike(plain.values, season);
  }

  // Returns the likeliest model with or without a season, or of all if there is no such model.
  const FittedSmoother& Likeliest(bool isSeasonal) const {
    return *std::ranges::min_element(all, {}, [isSeasonal](const FittedSmoother& fit) {
      return std::pair(fit.model->isSeasonal != isSeasonal, fit.criterion);
    });
  }

  // Makes a model of few values: a level that follows them, with a trend or the waves of a season that remain
  // the same.
  FittedSmoother MakeSteady(const Model& model) const {
    constexpr double kOfLevel = 0.75;  // a binary fraction, so that 1, 2, 3, 4 is continued with exactly 5
    constexpr double kFading = 0.8;
    const std::vector<Covariate>& covariates = model.isSeasonal ? patterns.back() : patterns.front();
    auto smoothing = std::make_unique<Smoothing>(Series{plain.values, covariates},
                                                 SmoothingShape{model.hasTrend, model.isDamped});
    smoothing->SetWeights(kOfLevel, 0, model.isDamped ? kFading : 1);
    smoothing->Smooth();
    return {&model, 1, &plain, std::move(smoothing), HUGE_VAL};
  }

  // Adds a single model if most of a season is known, and a wave clearly explains it better than a level or a
  // line, which would continue the last part of it without end. Returns whether it does.
  bool AddWave(std::size_t season) {
    constexpr double kClearly = 4;  // the criterion for two more parameters
    if (plain.known < season * 3 / 4) return false;
    AddWaves(static_cast<double>(season), 1);
    FittedSmoother wave = MakeSteady(kModels[3]);
    const auto isBetterThan = [&](const Model& model) {
      const FittedSmoother other = MakeSteady(model);
      const double gain = static_cast<double>(plain.known) * (LogVariance(other) - LogVariance(wave));
      return gain > kClearly && !IsExact(other);
    };
    if (plain.known > wave.smoothing->Parameters() && isBetterThan(kModels[0]) && isBetterThan(kModels[1])) {
      wave.criterion = Criterion(*wave.smoothing, plain);
      all.push_back(std::move(wave));
      return true;
    }
    patterns.pop_back();
    return false;
  }

  // Adds a single model: with a trend if all values have the same one, which may fade, and otherwise a level.
  void AddLevelOrLine() {
    constexpr std::size_t kFewest = 4;
    constexpr double kClearly = 0.6, kChance = 0.05;
    const Model &level = kModels[0], &line = kModels[1], &curve = kModels[2];
    const auto squaresOf = [](const FittedSmoother& fit) { return fit.smoothing->SumOfSquares(); };
    if (plain.known >= series.covariates.size() + kFewest) {
      FittedSmoother trend = MakeSteady(line), fading = MakeSteady(curve);
      if (squaresOf(fading) < kClearly * squaresOf(trend)) trend = std::move(fading);
      double t;
      zqt(&t, kChance / 2, DegreesOfFreedom(trend));
      if (squaresOf(MakeSteady(level)) - squaresOf(trend) > t * t * Variance(trend)) {
        trend.criterion = Criterion(*trend.smoothing, plain);
        all.push_back(std::move(trend));
        return;
      }
    }
    Add(level, 1);
  }

  void Add(const Model& model, std::size_t season) {
    if (!HasEnoughValues(model, plain.known, series, season)) return;
    const ScaledValues& scaled = model.ofLogs ? *logs : plain;
    const SmoothingShape shape{model.hasTrend, model.isDamped, season};
    auto smoothing = std::make_unique<Smoothing>(Series{scaled.values, series.covariates}, shape);
    smoothing->Fit();
    const double criterion = Criterion(*smoothing, scaled);
    all.push_back({&model, season, &scaled, std::move(smoothing), criterion});
  }

  const Series series;
  const std::size_t steps;
  const ScaledValues plain;
  std::optional<ScaledValues> logs;
  std::vector<FittedSmoother> all;
  bool arePartOfDay = false;
  // Covariates of models: those of the series, and others that also describe a season or a month.
  std::vector<std::vector<Covariate>> patterns;
  FittedSmoother slow{};
};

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

Forecast MissingForecast(std::size_t steps) {
  Forecast forecast;
  forecast.predicted = forecast.stdErr = forecast.lower = forecast.upper =
      std::vector<double>(steps, kMissing);
  return forecast;
}

// Replaces the forecasts by their averages with others, including those of known values.
void Average(Forecast& forecast, const Forecast& other) {
  forecast.isMedian = true;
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

// Whether a closure of so many steps probably lasts: more than a month, or two periods.
bool IsLong(std::size_t steps, const ForecastOptions& options) {
  return static_cast<double>(steps) > std::max(options.year / 12, 1.0);
}

// Reduces the forecasts from `begin` on as much as the latest of the values there are lower than expected.
void ContinueLow(Forecast& forecast, std::span<const double> values, std::size_t begin) {
  double found = 0, expected = 0;
  for (std::size_t i = std::midpoint(begin, values.size()); i < values.size(); ++i) {
    if (!std::isfinite(values[i]) || IsMissing(forecast.predicted[i])) continue;
    found += values[i];
    expected += forecast.predicted[i];
  }
  const double share = found < expected ? found / expected : 1;
  for (const auto part : {&Forecast::predicted, &Forecast::stdErr, &Forecast::lower, &Forecast::upper}) {
    for (double& value : std::span(forecast.*part).subspan(begin)) {
      if (!IsMissing(value)) value *= share;
    }
  }
  forecast.isLow = true;
}

// The values up to the last known one. Later steps are forecast, even if covariates are known for them.
std::span<const double> KnownPart(std::span<const double> values) {
  while (!values.empty() && !std::isfinite(values.back())) values = values.first(values.size() - 1);
  return values;
}

}  // namespace

Forecast MakeForecast(const Series& series, const ForecastOptions& options) {
  const std::span<const double> all = KnownPart(series.values);
  const std::size_t steps = series.values.size() + options.ahead;
  if (all.empty()) return MissingForecast(steps);
  const bool isLong = all.size() / 2 >= options.longSeason && options.longSeason > 1;
  const std::vector<bool> isIdle = FindIdleSteps(all, isLong ? options.longSeason : options.season);
  const double share =
      static_cast<double>(std::ranges::count(isIdle, false)) / static_cast<double>(isIdle.size());
  // Idle steps have no part in the models. Where the series has 0, so has the forecast.
  std::vector<double> values(all.begin(), all.end()), whileIdle(isIdle.size(), kMissing);
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (isIdle[i % isIdle.size()] && values[i] == 0) whileIdle[i % isIdle.size()] = 0, values[i] = kMissing;
  }
  const std::size_t usualEnd = RemoveOutliers(values, std::array{options.season, options.longSeason});
  const bool endsLow = usualEnd < all.size(),
             isLowForLong = endsLow && IsLong(all.size() - usualEnd, options);
  values.resize(usualEnd);
  const auto known = static_cast<std::size_t>(
      std::ranges::count_if(values, [](double value) { return std::isfinite(value); }));
  // As many covariates as values would explain all of them by chance and suggest a forecast without errors.
  constexpr std::size_t kOtherParameters = 4;  // level, its weight, variance, and one degree of freedom
  const bool usesCovariates = known > series.covariates.size() + kOtherParameters;

  const std::span<const Covariate> covariates =
      usesCovariates ? series.covariates : std::span<const Covariate>();
  const auto fit = [&](std::span<const double> some) {
    return std::make_unique<FittedSmoothers>(Series{some, covariates}, options, steps);
  };
  std::unique_ptr<FittedSmoothers> fits = fit(values);
  // Continues as if the series had always had its new level.
  const Jump jump = fits->FindJump();
  if (jump.begin > 0) {
    jump.Apply(values);
    fits = fit(values);
  }
  bool isLastUnusual = endsLow && !isLowForLong;
  std::vector<double> usual;  // the values without an unusual last one
  if (!endsLow && std::isfinite(values.back()) && CanLastBeUnusual(values)) {
    const auto isUnusual = [&](const FittedSmoother& its) { return ReplaceUnusual(values, its).has_value(); };
    // After an unusual December, the best model may have no season, and large errors in every December.
    const auto isUnusualInSeason = [&](const FittedSmoother& its) {
      return its.model->isSeasonal && isUnusual(its);
    };
    isLastUnusual = isUnusual(fits->Best());
    if (isLastUnusual || std::ranges::any_of(fits->All(), isUnusualInSeason)) {
      usual.assign(values.begin(), values.end());
      usual.back() = kMissing;  // so that the expected value doesn't depend on the unusual one
      std::unique_ptr<FittedSmoothers> others = fit(usual);
      if (const std::optional<double> instead = ReplaceUnusual(values, others->Best())) {
        isLastUnusual = true;
        usual.back() = *instead;
        others = fit(usual);
      }
      if (isLastUnusual) fits = std::move(others);
    }
  }

  const FittedSmoother& likeliest = fits->BestAhead();
  const auto forecastWith = [&](const FittedSmoother& best) {
    Forecast forecast{.model = best.model->name,
                      .isLastUnusual = isLastUnusual,
                      .season = best.season,
                      .criterion = best.criterion};
    const Errors errors = ErrorsOf(best);
    const double growth = errors.Growth();
    ForecastWriter writer(best, errors, options.alpha, forecast);
    for (const double expected : best.smoothing->Expected()) writer.Add(expected, 1);
    jump.Undo(forecast);
    // Models with a trend continue what may be an outlier or a part of the season.
    const bool hasSeasons = options.season <= 1 || values.size() / 2 >= options.season;
    const bool mayHaveTrend =
        best.model->hasTrend ||
        (hasSeasons && !errors.HaveJump() && !errors.HaveOutlierAmong((errors.ofKnown.size() + 3) / 4));
    std::vector<const FittedSmoother*> comparable;
    if (&best == &likeliest) comparable = FindComparable(fits->All(), best, mayHaveTrend);
    forecast.isMedian = comparable.size() > 1;
    const Smoothing::Outlook ahead = ForecastSteps(comparable, best, steps - values.size(), share);
    for (std::size_t i = 0; i < ahead.values.size(); ++i) {
      writer.Add(ahead.values[i], growth * ahead.variances[i], ahead.fromCovariates[i]);
    }
    return forecast;
  };
  const FittedSmoothers::SlowChoice slow = fits->FindSlow(likeliest, options);
  Forecast forecast = forecastWith(slow.isClear ? *slow.model : likeliest);
  if (slow.model && !slow.isClear) Average(forecast, forecastWith(*slow.model));
  if (isLowForLong) ContinueLow(forecast, all, usualEnd);
  for (std::size_t i = 0; i < steps; ++i) {
    const std::size_t place = i % isIdle.size();
    if (!isIdle[place]) continue;
    forecast.predicted[i] = forecast.stdErr[i] = forecast.lower[i] = forecast.upper[i] = whileIdle[place];
  }
  forecast.isPartOfDay = fits->ArePartOfDay();
  const bool endsAtZero = options.areCounts || EndAtZero(all);
  if (endsAtZero || MayBeCounts(all)) forecast.isRaised = RaiseToZero(forecast, all.size()) && !endsAtZero;
  return forecast;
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
