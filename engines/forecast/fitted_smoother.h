// An exponential smoothing model that is fitted to a time series, and its errors.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "engines/forecast/smoothing.h"

namespace zolt {

// A kind of exponential smoothing model.
struct SmoothingModel {
  std::string_view name;
  bool hasTrend, isDamped, isSeasonal;
  bool ofLogs;  // multiplicative season and errors
};
inline constexpr SmoothingModel kSmoothingModels[] = {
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

  ScaledValues(std::span<const double> series, bool ofLogs);
};

// A model fitted to the series, with the criterion by which models are compared.
struct FittedSmoother {
  const SmoothingModel* model;
  std::size_t season;
  const ScaledValues* scaled;
  std::unique_ptr<Smoothing> smoothing;
  double criterion;
};

// Returns the AICc, up to a constant that is the same for all models.
double Criterion(const Smoothing& smoothing, const ScaledValues& scaled);

// Of the errors; at least 1.
double DegreesOfFreedom(const FittedSmoother& fit);
double Variance(const FittedSmoother& fit);

// The logarithm of the variance in the unit of the series, to compare a model of logarithms with others. The
// largest error doesn't count, since it may come from a jump.
double LogVariance(const FittedSmoother& fit);

// Whether nothing but rounding separates the series from the model.
bool IsExact(const FittedSmoother& fit);

double MeanSquare(std::span<const double> errors);
double LargestOf(std::span<const double> errors);

// One-step-ahead errors of a model.
struct ModelErrors {
  std::vector<double> ofKnown{};
  bool areRelative = false;  // relative to the expected value

  // The ratio of recent to overall variance, at least 1: larger errors may persist, while smaller ones are
  // less certain to. A single outlier among many errors is ignored.
  double Growth() const;
  // Whether a single error is more than twice as large as all others, as after a jump to a new level.
  bool HaveJump() const;
  // Whether one of the latest errors is more than `ratio` times as large as all before.
  bool HaveOutlierAmong(std::size_t latest, double ratio = 2) const;
};

// Chooses absolute or relative errors by their likelihood.
ModelErrors ErrorsOf(const FittedSmoother& fit);

}  // namespace zolt
