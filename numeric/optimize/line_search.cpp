/*
 * Finds a step along a line that lowers the function sufficiently and flattens its slope. The
 * caller evaluates at Step() and passes the result to Examine, which either accepts it or lets
 * FindNextStep choose another trial. `best` and `other` carry the search from trial to trial and
 * enclose the minimum once it is bracketed. ComputeNextStepFromCubic proposes the step and updates
 * both; FindNextStep then forces progress and keeps the step within its limits.
 */
#include "numeric/optimize/line_search.h"

#include <algorithm>
#include <cmath>

#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kSmallestStep = kRootOfRounding;
constexpr double kDecrease = 0.001;  // sufficient decrease relative to the initial slope
constexpr double kFlattening = 0.9;  // relative to the initial slope
constexpr double kNarrow = 0.1;      // relative width at which the interval is abandoned
constexpr double kShrink = 0.66;

// Relative distance from one trial to the minimum of the cubic through both; NaN if there is none.
double CubicRatio(const Trial& from, const Trial& to) {
  // For (x - 1)^2 with trials at 0 and 3, theta is -1, gamma is 3 and the ratio 4 / 12, which is
  // step 1. Dividing by the scale avoids overflow in the squares, and the sign of gamma selects
  // the minimum rather than the maximum.
  const double theta = 3 * (from.value - to.value) / (to.step - from.step) + from.slope + to.slope;
  const double scale = std::max({std::abs(theta), std::abs(from.slope), std::abs(to.slope)});
  const double root = std::sqrt(theta / scale * (theta / scale) - from.slope / scale * (to.slope / scale));
  const double gamma = to.step < from.step ? -scale * root : scale * root;
  return (gamma - from.slope + theta) / (gamma - from.slope + gamma + to.slope);
}

double StepAt(const Trial& from, const Trial& to, double ratio) {
  return from.step + ratio * (to.step - from.step);
}

// Adds a linear function.
void Tilt(Trial& trial, double slope) {
  trial.value += trial.step * slope;
  trial.slope += slope;
}

}  // namespace

// If the initial gradient is huge, even a step of length 1 may have to be shortened considerably.
LineSearch::LineSearch(const Trial& start, double firstStep, double largestStep)
    : origin(start),
      best(start),
      other(start),
      decrease(kDecrease * start.slope),
      stepMin(std::min(firstStep, 1.0) * kSmallestStep),
      stepMax(largestStep),
      step(std::min(firstStep, largestStep)),
      width(stepMax - stepMin),
      previousWidth(2 * width) {}

// Returns true if the search ends at this step. That includes the case where the next step would
// be the same, as another evaluation there would yield nothing new. The value may then be higher
// than at the start, so the caller must compare.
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

// The function is undefined at this step: limits all further steps.
void LineSearch::Shorten() {
  // From best = 0, a failure at 1 leads to 0.1, which also becomes the largest step. The smallest
  // step gives way if necessary, or the clamp in FindNextStep would undo the reduction.
  const bool isBeyond = step > best.step;
  step = best.step + 0.1 * (step - best.step);
  if (isBeyond) stepMax = step;
  stepMin = std::min(stepMin, step);
}

bool LineSearch::IsGoodEnough(const Trial& trial, double limit) const {
  const bool isLow = trial.value <= limit;
  if (bracketed) {
    // True when FindNextStep has gone back to the best step, which is an end of the interval.
    if (trial.step <= intervalMin || trial.step >= intervalMax) return true;
    if (intervalMax - intervalMin <= kNarrow * intervalMax) return true;
  }
  // At either limit no better step is possible: the function still falls at the largest one, or
  // the smallest one is already too long.
  if (trial.step == stepMax && isLow && trial.slope <= decrease) return true;
  if (trial.step == stepMin && (!isLow || trial.slope >= decrease)) return true;
  // With an initial slope of -2, step 1 must lower the value by 0.002 and reach a slope between
  // -1.8 and 1.8.
  return isLow && std::abs(trial.slope) <= kFlattening * -origin.slope;
}

void LineSearch::FindNextStep(const Trial& trial, double limit) {
  // Until a sufficiently low minimum has been passed, the search uses the function minus the line of
  // sufficient decrease.
  const double tilt = !passedMinimum && trial.value <= best.value && trial.value > limit ? decrease : 0;
  Trial latest = trial;
  // All three trials must be tilted alike to be comparable. Afterwards `best` and `other` may be
  // copies of `latest`, so tilting them back is right in either case.
  for (Trial* each : {&best, &other, &latest}) Tilt(*each, -tilt);
  // If no step can be computed, newStep stays 0 and the clamp below raises it to stepMin, unless
  // bisection or the return to the best step replaces it.
  CubicStepArgs args{bracketed, 0, &stepMax, &stepMin, &best, &other, &latest};
  (void)ComputeNextStepFromCubic(&args);  // without a result, the safeguards below choose a step
  for (Trial* each : {&best, &other}) Tilt(*each, tilt);
  step = args.newStep;
  bracketed = args.bracketed != 0;

  if (bracketed) {
    // previousWidth is from two updates ago. If it was 1 and the interval is still 0.7 wide,
    // interpolation is too slow and the middle is taken.
    if (std::abs(other.step - best.step) >= kShrink * previousWidth) {
      step = best.step + 0.5 * (other.step - best.step);
    }
    previousWidth = width;
    width = std::abs(other.step - best.step);
    intervalMin = std::min(best.step, other.step);
    intervalMax = std::max(best.step, other.step);
  }
  step = std::min(std::max(step, stepMin), stepMax);
  if (bracketed &&
      (step <= intervalMin || step >= intervalMax || intervalMax - intervalMin <= kNarrow * intervalMax)) {
    step = best.step;
  }
}

}  // namespace zolt

// Returns 1 without changing anything if the slope at `best` is negligible or a needed cubic has
// no minimum. Otherwise it stores the new step and replaces `best` or `other`.
std::int32_t ComputeNextStepFromCubic(zolt::CubicStepArgs* args) {
  zolt::Trial &best = *args->best, &other = *args->other;
  const zolt::Trial& trial = *args->trial;
  const double stepMin = *args->stepMin, stepMax = *args->stepMax;
  if (std::abs(best.slope) < 1e-12 * std::abs(best.value)) return 1;

  const auto inBounds = [&](double step) { return std::max(std::min(step, stepMax), stepMin); };
  const auto isFarther = [&](double a, double b) {
    return std::abs(a - trial.step) > std::abs(b - trial.step);
  };
  // Where the slope would vanish if it were linear. Equal slopes divide by zero, but the cases
  // that use this value have different slopes.
  const double secant = zolt::StepAt(trial, best, trial.slope / (trial.slope - best.slope));
  const bool isHigher = trial.value > best.value;
  const bool slopesMeet = std::signbit(trial.slope) != std::signbit(best.slope) && trial.slope != 0;
  double step;
  // The minimum lies between both trials. The cubic is taken if it is closer to `best`, otherwise
  // the mean: ratios of 0.4 and 0.2 give 0.3.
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
    // A negative ratio puts the cubic's minimum beyond the trial, away from `best`. Otherwise,
    // also for NaN, the limit in that direction replaces it.
    const double cubic = ratio < 0 ? zolt::StepAt(trial, best, ratio) : isForward ? stepMax : stepMin;
    if (args->bracketed) {
      // Goes at most 0.66 of the way to the other end: from 2 towards 5, no farther than 3.98.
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

  // A higher trial only becomes the other end. A lower one becomes `best`, and the old `best`
  // stays as the other end if the slopes have opposite signs.
  if (isHigher) {
    other = trial;
  } else {
    if (slopesMeet) other = best;
    best = trial;
  }
  args->newStep = step;
  return 0;
}
