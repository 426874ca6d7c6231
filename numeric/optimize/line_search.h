// Line search for a step that satisfies the strong Wolfe conditions, after Moré and Thuente (ACM Transactions
// on Mathematical Software 20, 1994).
//
// Differences to the published algorithm: a trial that is lower and flatter than the best one ends the search
// unless the interval contains a better step, and the step function uses the bounds of the whole search.
#pragma once

#include <cmath>
#include <cstdint>

#include "host/api/export.h"

namespace zolt {

// The function value at a step along the direction, and the directional derivative.
struct Trial {
  double step = 0;
  double value = 0;
  double slope = 0;
};

// Parameters of the function that chooses the next step by cubic interpolation.
struct CubicStepArgs {
  std::int32_t bracketed;  // whether there is a minimum between `best` and `other`
  double newStep;
  const double *stepMax, *stepMin;
  Trial* best;         // the lowest so far
  Trial* other;        // the other end of the interval
  const Trial* trial;  // the latest
};

// Chooses the steps; the caller evaluates the function at each of them.
class LineSearch {
 public:
  // `start` is the trial at step 0.
  LineSearch(const Trial& start, double firstStep, double largestStep);

  // False if the function is undefined at the start, the direction doesn't descend, or the bounds leave no
  // space.
  bool CanStart() const {
    return std::isfinite(origin.value) && origin.slope < 0 && step > 0 && stepMax >= stepMin;
  }
  double Step() const { return step; }

  // Evaluates the trial at Step(). Returns true if it is accepted; otherwise Step() is the next trial.
  bool Examine(double value, double slope);

 private:
  void Shorten();
  bool IsGoodEnough(const Trial& trial, double limit) const;
  void FindNextStep(const Trial& trial, double limit);

  Trial origin, best, other;
  double decrease;  // slope of the line of sufficient decrease
  double stepMin, stepMax, step;
  bool bracketed = false;
  double intervalMin = 0, intervalMax = 0;  // valid if bracketed
  double width, previousWidth;
  bool passedMinimum = false;
};

}  // namespace zolt

// Computes the next step from cubic and quadratic interpolation, and updates the ends of the interval.
// Returns 1 without changes if no step can be computed.
ZOLT_EXPORT std::int32_t ComputeNextStepFromCubic(zolt::CubicStepArgs* args);
