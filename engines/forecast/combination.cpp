#include "engines/forecast/combination.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zolt {
namespace {

// The variance of new errors, which also come from the estimated parameters (Akaike's final prediction
// error).
double VarianceAhead(const FittedSmoother& fit) {
  const auto parameters = static_cast<double>(fit.smoothing->Parameters());
  return Variance(fit) * (1 + parameters / static_cast<double>(fit.scaled->known));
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

}  // namespace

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
  // The geometric mean of the variances limits the effect of extreme models.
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

}  // namespace zolt
