// The search along a direction for a step that lowers a function enough and flattens its slope: the strong
// Wolfe conditions, after Moré and Thuente (ACM Transactions on Mathematical Software 20, 1994).
//
// It departs from the published search: a trial that is lower and flatter than the best one ends the search
// unless a better step lies in the interval, and the step routine is bounded by the whole search's bounds.
#pragma once

#include <cmath>
#include <cstdint>

#include "host/api/export.h"

namespace zolt {

// The function at a step along the direction, and its derivative along it.
struct Trial {
  double step = 0;
  double value = 0;
  double slope = 0;
};

struct CubicStepArgs {
  std::int32_t bracketed;  // a minimiser lies between `best` and `other`
  double newStep;
  const double *stepMax, *stepMin;
  Trial* best;         // the lowest so far
  Trial* other;        // the other end of the interval
  const Trial* trial;  // the latest
};

class LineSearch {
 public:
  // `start` is the trial of step 0.
  LineSearch(const Trial& start, double firstStep, double largestStep);

  // False when the function has no value there, or the direction doesn't lead down or leaves no room.
  bool CanStart() const {
    return std::isfinite(origin.value) && origin.slope < 0 && step > 0 && stepMax >= stepMin;
  }
  double Step() const { return step; }

  // Takes the function at Step(). True when that trial is accepted; otherwise Step() is the next one.
  bool Examine(double value, double slope);

 private:
  void Shorten();
  bool IsGoodEnough(const Trial& trial, double limit) const;
  void FindNextStep(const Trial& trial, double limit);

  Trial origin, best, other;
  double decrease;  // the slope that the function must stay under
  double stepMin, stepMax, step;
  bool bracketed = false;
  double intervalMin = 0, intervalMax = 0;  // while bracketed
  double width, previousWidth;
  bool passedMinimum = false;
};

}  // namespace zolt

// The next step from cubic and quadratic models of the function, and the new ends of the interval. Returns 1
// and changes nothing when no step can be formed.
ZOLT_EXPORT std::int32_t ComputeNextStepFromCubic(zolt::CubicStepArgs* args);
