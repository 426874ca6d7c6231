#include "numeric/optimize/line_search.h"

#include <algorithm>
#include <cmath>

namespace zolt {
namespace {

constexpr double kSmallestStep = 1.053671212772351e-08;
constexpr double kDecrease = 0.001;  // of what the first slope promises
constexpr double kFlattening = 0.9;  // of the first slope
constexpr double kNarrow = 0.1;      // relative width at which an interval is given up
constexpr double kShrink = 0.66;

// How far from one trial to another the cubic through both has its minimum, NaN when it has none.
double CubicRatio(const Trial& from, const Trial& to) {
  const double theta = 3 * (from.value - to.value) / (to.step - from.step) + from.slope + to.slope;
  const double scale = std::max({std::abs(theta), std::abs(from.slope), std::abs(to.slope)});
  const double root = std::sqrt(theta / scale * (theta / scale) - from.slope / scale * (to.slope / scale));
  const double gamma = to.step < from.step ? -scale * root : scale * root;
  return (gamma - from.slope + theta) / (gamma - from.slope + gamma + to.slope);
}

double StepAt(const Trial& from, const Trial& to, double ratio) {
  return from.step + ratio * (to.step - from.step);
}

// Adds a line to the function.
void Tilt(Trial& trial, double slope) {
  trial.value += trial.step * slope;
  trial.slope += slope;
}

}  // namespace

LineSearch::LineSearch(const Trial& start, double firstStep, double largestStep)
    : origin(start), decrease(kDecrease * start.slope), step(std::min(firstStep, largestStep)) {
  state.best = state.other = start;
  state.stepMax = largestStep;
  // Where the first gradient is huge, even a step of unit length may have to be shortened a lot.
  state.stepMin = std::min(firstStep, 1.0) * kSmallestStep;
  width = state.stepMax - state.stepMin;
  previousWidth = 2 * width;
}

bool LineSearch::Examine(double value, double slope) {
  if (!std::isfinite(value) || !std::isfinite(slope)) {
    Shorten();
    return false;
  }
  const Trial trial{step, value, slope};
  const double limit = origin.value + step * decrease;
  if (value <= limit && slope >= 0) passedMinimum = true;
  if (IsGoodEnough(trial, limit)) return true;
  FindNextStep(trial, limit);
  return step == trial.step;
}

// The function ends before this step: nothing beyond the next one is tried any more.
void LineSearch::Shorten() {
  const double best = state.best.step;
  const bool isBeyond = step > best;
  step = best + 0.1 * (step - best);
  if (isBeyond) state.stepMax = step;
  state.stepMin = std::min(state.stepMin, step);
}

bool LineSearch::IsGoodEnough(const Trial& trial, double limit) const {
  const bool isLow = trial.value <= limit;
  if (state.bracketed) {
    if (trial.step <= intervalMin || trial.step >= intervalMax) return true;
    if (intervalMax - intervalMin <= kNarrow * intervalMax) return true;
  }
  if (trial.step == state.stepMax && isLow && trial.slope <= decrease) return true;
  if (trial.step == state.stepMin && (!isLow || trial.slope >= decrease)) return true;
  return isLow && std::abs(trial.slope) <= kFlattening * -origin.slope;
}

void LineSearch::FindNextStep(const Trial& trial, double limit) {
  state.trial = trial;
  state.newStep = 0;
  // Until the function has passed a minimum low enough, it is taken without the line that it must stay under.
  const bool tilted = !passedMinimum && trial.value <= state.best.value && trial.value > limit;
  if (tilted) {
    for (Trial* each : {&state.best, &state.other, &state.trial}) Tilt(*each, -decrease);
  }
  // Without a step the safeguards below find one.
  (void)ComputeNextStepFromCubic(&state);
  if (tilted) {
    for (Trial* each : {&state.best, &state.other}) Tilt(*each, decrease);
  }
  step = state.newStep;

  const double best = state.best.step, other = state.other.step;
  if (state.bracketed) {
    if (std::abs(other - best) >= kShrink * previousWidth) step = best + 0.5 * (other - best);
    previousWidth = width;
    width = std::abs(other - best);
    intervalMin = std::min(best, other);
    intervalMax = std::max(best, other);
  }
  step = std::min(std::max(step, state.stepMin), state.stepMax);
  if (state.bracketed &&
      (step <= intervalMin || step >= intervalMax || intervalMax - intervalMin <= kNarrow * intervalMax)) {
    step = best;
  }
}

}  // namespace zolt

std::int32_t ComputeNextStepFromCubic(zolt::CubicStepArgs* args) {
  zolt::Trial &best = args->best, &other = args->other;
  const zolt::Trial& trial = args->trial;
  const double stepMin = args->stepMin, stepMax = args->stepMax;
  if (std::abs(best.slope) < 1e-12 * std::abs(best.value)) return 1;

  const auto inBounds = [&](double step) { return std::max(std::min(step, stepMax), stepMin); };
  const auto isFarther = [&](double a, double b) {
    return std::abs(a - trial.step) > std::abs(b - trial.step);
  };
  const double secant = zolt::StepAt(trial, best, trial.slope / (trial.slope - best.slope));
  const bool isHigher = trial.value > best.value;
  const bool slopesMeet = std::signbit(trial.slope) != std::signbit(best.slope) && trial.slope != 0;
  double step;
  if (isHigher) {
    const double fall = (best.value - trial.value) / (trial.step - best.step);
    const double cubic = zolt::CubicRatio(best, trial);
    const double quadratic = best.slope / 2 / (fall + best.slope);
    const double ratio = std::abs(cubic) < std::abs(quadratic) ? cubic : (cubic + quadratic) / 2;
    if (std::isnan(cubic)) return 1;
    step = inBounds(zolt::StepAt(best, trial, ratio));
    args->bracketed = 1;
  } else if (slopesMeet) {
    const double cubic = zolt::StepAt(trial, best, zolt::CubicRatio(trial, best));
    if (std::isnan(cubic)) return 1;
    step = isFarther(cubic, secant) ? cubic : secant;
    args->bracketed = 1;
  } else if (std::abs(trial.slope) < std::abs(best.slope)) {
    const double ratio = zolt::CubicRatio(trial, best);
    const bool isForward = trial.step > best.step;
    const double cubic = ratio < 0 ? zolt::StepAt(trial, best, ratio) : isForward ? stepMax : stepMin;
    if (args->bracketed) {
      const double end = trial.step + zolt::kShrink * (other.step - trial.step);
      step = isFarther(secant, cubic) ? cubic : secant;
      step = isForward ? std::min(end, step) : std::max(end, step);
    } else {
      step = inBounds(isFarther(cubic, secant) ? cubic : secant);
    }
    args->bracketed = 1;
  } else if (args->bracketed) {
    step = zolt::StepAt(trial, other, zolt::CubicRatio(trial, other));
    if (std::isnan(step)) return 1;
  } else {
    step = trial.step < best.step ? stepMin : stepMax;
  }

  if (isHigher) {
    other = trial;
  } else {
    if (slopesMeet) other = best;
    best = trial;
  }
  args->newStep = step;
  return 0;
}
