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
constexpr double kNoise = 1e-14;  // of the value

double SquareOf(const std::vector<double>& vector, const std::vector<double>& packed) {
  const std::int64_t n = std::ssize(vector);
  double sum = 0;
  for (std::int64_t i = 0; i < n; ++i) {
    sum += vector[static_cast<std::size_t>(i)] * zvdots1(packed.data() + PackedRow(i), i, vector.data(), n);
  }
  return sum;
}

}  // namespace

NewtonSearch::NewtonSearch(std::vector<double> start, Limits itsLimits)
    : limits(std::move(itsLimits)), trial(std::move(start)), best(trial) {}

// At a bound that the function would like to pass.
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
    if (isLast) return Stop(kGradientConverged);  // nothing is left but rounding
    return TurnDown();
  }
  const double change = isFirst ? kMissing : bestValue - value;
  best = trial;
  bestValue = value;
  bestGradient.assign(gradient.begin(), gradient.end());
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
  if (FallsForEver(isDone ? 1e-1 : 1e-12)) {
    Stop(kNoBottom);
  } else if (isDone && gain <= kNoise * size) {
    best = trial;
    Stop(kGradientConverged);
  } else if (isDone) {
    isLast = true;  // the step is taken all the same: it squares what is left of the error
  } else if (!isFirst && change <= limits.value * size) {
    Stop(kValueConverged);
  }
}

// Towards a bottom steps become ever shorter. Without one they don't, while there is less and less to gain.
bool NewtonSearch::FallsForEver(double share) const {
  return lastLength > 0 && length > lastLength / 4 && gain < share * length;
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
  lastLength = std::exchange(length, SquareOf(step, firstHessian));
  gain = 0;
  for (std::size_t i = 0; i < n; ++i) {
    gain -= step[i] * bestGradient[i];
    trial[i] = best[i] + step[i];
    if (!limits.lower.empty()) trial[i] = std::max(trial[i], limits.lower[i]);
    if (!limits.upper.empty()) trial[i] = std::min(trial[i], limits.upper[i]);
  }
}

// The step of those that aren't held, which goes with the steps of the others.
bool NewtonSearch::SolveForStep(const HeldSteps& held) {
  const std::size_t n = best.size();
  // Of a diagonal element that the ridge is a share of.
  const auto leastSize = [this](std::size_t place) {
    const double first = std::abs(firstHessian[place]);
    return 1e-13 * (first > 0 ? first : 1);
  };
  step.resize(n);
  for (std::size_t i = 0; i < n; ++i) {
    step[i] = held[i] ? 0 : -bestGradient[i];
    for (std::size_t k = 0; k < n && !held[i]; ++k) {
      if (held[k]) step[i] -= bestHessian[PackedPlace(std::max(i, k), std::min(i, k))] * *held[k];
    }
  }
  std::vector<double> factor;
  for (;; ridge = std::max(10 * ridge, kFirstRidge)) {
    if (ridge > kLargestRidge) return false;
    factor = bestHessian;
    for (std::size_t i = 0; i < n; ++i) {
      double& diagonal = factor[PackedPlace(i, i)];
      if (held[i]) {
        for (std::size_t k = 0; k < i; ++k) factor[PackedPlace(i, k)] = 0;
        for (std::size_t k = i + 1; k < n; ++k) factor[PackedPlace(k, i)] = 0;
        diagonal = 1;
      }
      diagonal += ridge * std::max(std::abs(diagonal), leastSize(PackedPlace(i, i)));
    }
    if (FactorDefinite(factor, n)) break;
  }
  (void)CholSol(factor.data(), static_cast<std::int32_t>(n), step.data(), 3);
  for (std::size_t i = 0; i < n; ++i) step[i] = held[i].value_or(step[i]);
  return true;
}

// No step goes further than most of the way down to a bound, or up to another one. Tells whether some would.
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
