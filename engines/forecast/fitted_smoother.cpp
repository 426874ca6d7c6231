#include "engines/forecast/fitted_smoother.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "host/api/missing.h"

namespace zolt {

ScaledValues::ScaledValues(std::span<const double> series, bool ofLogs)
    : values(series.begin(), series.end()) {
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

double DegreesOfFreedom(const FittedSmoother& fit) {
  const std::size_t known = fit.scaled->known, parameters = fit.smoothing->Parameters();
  return known > parameters ? static_cast<double>(known - parameters) : 1;
}

double Variance(const FittedSmoother& fit) { return fit.smoothing->SumOfSquares() / DegreesOfFreedom(fit); }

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

double ModelErrors::Growth() const {
  constexpr std::ptrdiff_t kMany = 5;
  std::vector<double> all = ofKnown;
  const auto lateOf = [&all] { return std::ssize(all) - std::ssize(all) * 3 / 4; };
  const auto largest = std::ranges::max_element(all, {}, [](double error) { return std::abs(error); });
  if (lateOf() >= kMany && all.end() - largest <= lateOf()) all.erase(largest);
  const double mean = MeanSquare(all);
  const std::span<const double> late = std::span(all).last(static_cast<std::size_t>(lateOf()));
  return mean > 0 ? std::max(1.0, MeanSquare(late) / mean) : 1;
}

bool ModelErrors::HaveJump() const {
  std::vector<double> largest{0, 0};
  for (const double error : ofKnown) {
    largest[1] = std::max(largest[1], std::abs(error));
    if (largest[1] > largest[0]) std::swap(largest[0], largest[1]);
  }
  return largest[0] > 2 * largest[1];
}

bool ModelErrors::HaveOutlierAmong(std::size_t latest, double ratio) const {
  const std::span<const double> all = ofKnown;
  const std::size_t before = all.size() - std::min(latest, all.size());
  return LargestOf(all.subspan(before)) > ratio * LargestOf(all.first(before));
}

ModelErrors ErrorsOf(const FittedSmoother& fit) {
  const ScaledValues& scaled = *fit.scaled;
  ModelErrors absolute, relative{.areRelative = true};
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

}  // namespace zolt
