#include "numeric/optimize/newton.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

constexpr double kFirstRidge = 1e-3, kLargestRidge = 1e12;
constexpr double kNoise = 1e-14;  // relative rounding error of values

}  // namespace

NewtonSearch::NewtonSearch(std::vector<double> start, Limits itsLimits, const PackedShape& itsShape)
    : limits(std::move(itsLimits)), shape(itsShape), trial(std::move(start)), best(trial) {}

double NewtonSearch::SquareOfStep() const {
  double sum = 0;
  for (std::size_t i = 0; i < step.size(); ++i) {
    const auto row = static_cast<std::int64_t>(i);
    const std::int64_t before = shape.apart.Has(row) ? 0 : row;
    const double* const line = firstHessian.data() + shape.Row(row);
    sum += step[i] * (2 * hzvdot11(line, step.data(), before) + line[before] * step[i]);
  }
  return sum;
}

// Whether the variable is at a bound beyond which the function would decrease.
bool NewtonSearch::IsFixed(std::size_t i) const {
  const bool isLow = !limits.lower.empty() && best[i] <= limits.lower[i] && bestGradient[i] > 0;
  const bool isHigh = !limits.upper.empty() && best[i] >= limits.upper[i] && bestGradient[i] < 0;
  return isLow || isHigh;
}

void NewtonSearch::Tell(double value, std::span<const double> gradient, std::span<const double> hessian) {
  ++evaluations;
  ++sinceStep;
  const bool isFirst = std::isinf(bestValue);
  const double slack = isFirst ? 0 : kNoise * std::abs(bestValue);
  const bool hasAll = !IsMissing(value) && std::ranges::none_of(gradient, IsMissing);
  if (!hasAll || value > bestValue + slack) {
    if (isFirst) return Stop(kNoValue);
    if (isLast) return Stop(kGradientConverged);  // only rounding errors remain
    return limits.halvesSteps && !hasAll ? HalveStep() : TurnDown();
  }
  const double change = isFirst ? kMissing : bestValue - value;
  best = trial;
  bestValue = value;
  bestGradient.assign(gradient.begin(), gradient.end());
  std::swap(lastHessian, bestHessian);
  bestHessian.assign(hessian.begin(), hessian.end());
  if (isFirst) firstHessian = bestHessian;
  double largest = 0;
  for (std::size_t i = 0; i < best.size(); ++i) {
    if (!IsFixed(i)) largest = std::max(largest, std::abs(bestGradient[i]));
  }
  const auto number = static_cast<std::int32_t>(steps.size());
  steps.push_back({number, std::exchange(sinceStep, 0), value, change, largest});
  if (isLast) return Stop(kGradientConverged);
  if (largest == 0) return Stop(kGradientConverged);
  if (number >= limits.mostSteps || evaluations >= limits.mostEvaluations) return Stop(kTooManySteps);

  ridge = ridge > kFirstRidge ? ridge / 10 : 0;
  FindStep();
  if (!IsRunning() || number < limits.fewestSteps) return;
  const double size = std::max(std::abs(value), std::numeric_limits<double>::min());
  const bool isDone = ridge == 0 && gain <= limits.gradient * size;
  if (DivergesToInfinity(isDone ? 1e-1 : 1e-12)) {
    Stop(kNoBottom);
  } else if (isDone && gain <= kNoise * size) {
    best = trial;
    Stop(kGradientConverged);
  } else if (isDone) {
    isLast = true;  // takes one more step, which squares the remaining error
  } else if (!isFirst && change <= limits.value * size) {
    Stop(kValueConverged);
  }
}

// Near a minimum steps become shorter and shorter. If there is none they don't, while the possible gain
// decreases.
bool NewtonSearch::DivergesToInfinity(double fraction) const {
  return lastLength > 0 && length > lastLength / 4 && gain < fraction * length;
}

void NewtonSearch::HalveStep() {
  if (evaluations >= limits.mostEvaluations) return Stop(kTooManySteps);
  for (std::size_t i = 0; i < best.size(); ++i) trial[i] = (trial[i] + best[i]) / 2;
}

void NewtonSearch::TurnDown() {
  ridge = std::max(10 * ridge, kFirstRidge);
  if (ridge > kLargestRidge)
    return Stop(gain <= 1e-4 * std::abs(bestValue) * limits.gradient ? kValueConverged : kNoBottom);
  if (evaluations >= limits.mostEvaluations) return Stop(kTooManySteps);
  FindStep();
}

void NewtonSearch::FindStep() {
  const std::size_t n = best.size();
  HeldSteps held(n);
  for (std::size_t i = 0; i < n; ++i) {
    if (IsFixed(i)) held[i] = 0;
  }
  do {
    if (!SolveForStep(held)) return Stop(kNoBottom);
  } while (HoldAtBounds(held));
  lastLength = std::exchange(length, SquareOfStep());
  gain = 0;
  for (std::size_t i = 0; i < n; ++i) {
    gain -= step[i] * bestGradient[i];
    trial[i] = best[i] + step[i];
    if (!limits.lower.empty()) trial[i] = std::max(trial[i], limits.lower[i]);
    if (!limits.upper.empty()) trial[i] = std::min(trial[i], limits.upper[i]);
  }
}

// Computes the step of the variables that aren't held, given the steps of those that are.
bool NewtonSearch::SolveForStep(const HeldSteps& held) {
  const std::size_t n = best.size();
  // The ridge is relative to the diagonal element, for which this is the minimum size.
  const auto leastSize = [this](std::size_t place) {
    const double first = std::abs(firstHessian[place]);
    return 1e-13 * (first > 0 ? first : 1);
  };
  const auto placeOf = [this](std::size_t i, std::size_t k) {
    return shape.Place(static_cast<std::int64_t>(i), static_cast<std::int64_t>(k));
  };
  // Visits the variables with which it has second derivatives.
  const auto forOthers = [this, n](std::size_t i, auto visit) {
    for (std::size_t k = 0; k < n; ++k) {
      if (k != i && !shape.AreApart(static_cast<std::int64_t>(i), static_cast<std::int64_t>(k))) visit(k);
    }
  };
  step.resize(n);
  for (std::size_t i = 0; i < n; ++i) step[i] = held[i] ? 0 : -bestGradient[i];
  for (std::size_t k = 0; k < n; ++k) {
    if (!held[k]) continue;
    forOthers(k, [&](std::size_t i) { step[i] -= held[i] ? 0 : bestHessian[placeOf(i, k)] * *held[k]; });
  }
  std::vector<double> factor;
  for (;; ridge = std::max(10 * ridge, kFirstRidge)) {
    if (ridge > kLargestRidge) return false;
    factor = bestHessian;
    for (std::size_t i = 0; i < n; ++i) {
      double& diagonal = factor[placeOf(i, i)];
      if (held[i]) {
        forOthers(i, [&](std::size_t k) { factor[placeOf(i, k)] = 0; });
        diagonal = 1;
      }
      diagonal += ridge * std::max(std::abs(diagonal), leastSize(placeOf(i, i)));
    }
    if (FactorDefinite(factor, n, shape)) break;
  }
  SolveFactored(factor, step, shape);
  for (std::size_t i = 0; i < n; ++i) step[i] = held[i].value_or(step[i]);
  return true;
}

// Limits steps to most of the distance to a lower bound, and to upper bounds. Returns whether any step was
// limited.
bool NewtonSearch::HoldAtBounds(HeldSteps& held) const {
  constexpr double kMostOfIt = 0.9;
  bool holdsMore = false;
  for (std::size_t i = 0; i < best.size(); ++i) {
    if (held[i]) continue;
    const double least = limits.lower.empty() ? step[i] : kMostOfIt * (limits.lower[i] - best[i]);
    const double most = limits.upper.empty() ? step[i] : limits.upper[i] - best[i];
    const double within = std::min(std::max(step[i], least), most);
    if (within == step[i]) continue;
    held[i] = within;
    holdsMore = true;
  }
  return holdsMore;
}

}  // namespace zolt
