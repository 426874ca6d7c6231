// Interval limits at round numbers, or at the beginning of months and years.
#pragma once

#include <utility>
#include <vector>

#include "runtime/time/date_formats.h"

namespace zolt {

// The distances between the values of a column.
struct Distances {
  double rows, range, sum;  // `sum` is that of the distances from the lowest value
  double distinct;          // number of distinct values, or fewer
};
// Steps of which all distances are probably multiples, such as 1 for years, and which aren't too short to
// matter in pictures. If distinct values are equally far from each other, their distance comes first.
std::vector<double> StepsOf(const Distances& distances);

// Limits of approximately `about` intervals. The first and last limits are `low` and `high`. If all distances
// between values are multiples of `step`, which may be 0, intervals contain the same number of possible
// values. The last one may contain `high` only.
std::vector<double> ChooseLimits(double low, double high, int about, DateKind kind, double step);
// Limits of exactly `count` intervals of equal width, unless there are fewer days or seconds.
std::vector<double> DivideRange(double low, double high, int count, DateKind kind = DateKind::None);

// The range that exactly `count` intervals of equal width cover, from a round number or the first day on.
std::pair<double, double> CoverRange(double low, double high, int count, DateKind kind = DateKind::None);

}  // namespace zolt
