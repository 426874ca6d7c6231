// Numbers that only differ by rounding errors, such as 3 * 0.1 and 0.3, count as equal: a model with such a
// column beside its intercept would get huge estimates that mean nothing.
#pragma once

#include <cmath>
#include <span>

#include "numeric/linear/least_squares.h"
#include "numeric/precision.h"

namespace zolt {

// Whether a deviation from this value is at most a few units in its last place.
inline bool IsRoundingError(double deviation, double value) {
  constexpr double kFewRoundings = 8 * kRounding;
  return std::abs(deviation) <= kFewRoundings * std::abs(value);
}

// Makes columns exactly constant that are constant except for rounding errors, and the response, if it is
// shifted. `shifts` are those of the problem's columns.
void ClearRoundingErrors(LeastSquaresProblem& problem, std::span<const ColumnShift> shifts);

}  // namespace zolt
