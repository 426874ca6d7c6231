// Fits exponential smoothing models to a time series, and selects those that continue it best.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "engines/forecast/fitted_smoother.h"
#include "engines/forecast/forecast.h"

namespace zolt {

// A change of the level that lasts. The season grows with the level if that explains the values better.
struct Jump {
  std::size_t begin = 0;
  double factor = 1, height = 0;

  // Gives earlier values the new level.
  void Apply(std::span<double> values) const;
  void Undo(Forecast& forecast) const;
};

// Fits each kind of model for which there are enough values.
class FittedSmoothers {
 public:
  // `itsSteps` is the number of steps of the series and the forecast.
  FittedSmoothers(const Series& series, const ForecastOptions& options, std::size_t itsSteps);

  // Whether there are too few values for a daily season, so that there is only a level.
  bool ArePartOfDay() const { return arePartOfDay; }
  const std::vector<FittedSmoother>& All() const { return all; }
  const FittedSmoother& Best() const;
  // Returns the best model to continue the series. Two unusual values at its end aren't a trend yet: the
  // latest periods may be incomplete.
  const FittedSmoother& BestAhead() const;

  // Finds a single clear jump after at least one season. Models can't tell it from a level that always
  // changes much. After a dip, it may be where values have recovered, since models with a trend reach any
  // level.
  Jump FindJump(std::size_t afterDip) const;

  // A model with slow states that would have forecast so many steps better than the likeliest one. The next
  // value often resembles the last one, but the next day, week or year the average of previous ones. So do
  // values after a trend that only was a part of a cycle.
  struct SlowChoice {
    const FittedSmoother* model = nullptr;
    bool isClear = false;  // not by chance
  };
  SlowChoice FindSlow(const FittedSmoother& likeliest, const ForecastOptions& options);

 private:
  using SlowWeights = std::pair<double, double>;  // of the level and of the season

  void Add(const SmoothingModel& model, std::size_t season);
  // Adds a single model if most of a season is known, and a wave clearly explains it better than a level or a
  // line, which would continue the last part of it without end. Returns whether it does.
  bool AddWave(std::size_t season);
  // Adds a single model: with a trend if all values have the same one, which may fade, and otherwise a level.
  void AddLevelOrLine();
  // Makes a model of few values: a level that follows them, with a trend or the waves of a season that remain
  // the same.
  FittedSmoother MakeSteady(const SmoothingModel& model) const;
  FittedSmoother MakeSlow(std::size_t season, std::size_t pattern, const SlowWeights& weights) const;

  // Whether up to four cycles resemble each other, and a season reduces the errors. The criterion ignores
  // even an obvious season then, because it expects too much of so many parameters.
  bool IsSeenInFewCycles(std::size_t season) const;
  // Returns the likeliest model with or without a season, or of all if there is no such model.
  const FittedSmoother& Likeliest(bool isSeasonal) const;

  // Adds a pattern for a season: a wave of its length, one of half the length, and so on.
  void AddWaves(double season, int count);
  // Adds the effects of the days of a month, since months have different lengths.
  void AddMonth(std::int32_t firstDay);

  const std::span<const Covariate> covariates;
  const std::size_t steps;
  const ScaledValues plain;
  std::optional<ScaledValues> logs;
  std::vector<FittedSmoother> all;
  bool arePartOfDay = false;
  // Covariates of models: those of the series, and others that also describe a season or a month.
  std::vector<std::vector<Covariate>> patterns;
  FittedSmoother slow{};
};

}  // namespace zolt
