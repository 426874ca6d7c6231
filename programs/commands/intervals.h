// Interval limits at round numbers, or at the beginning of months and years.
#pragma once

#include <utility>
#include <vector>

#include "runtime/time/date_formats.h"

namespace zolt {

// Limits of approximately `about` intervals. The first and last limits are `low` and `high`. If all distances
// between values are multiples of `step`, which may be 0, the inner intervals contain the same number of
// possible values. The last one may contain `high` only.
std::vector<double> ChooseLimits(double low, double high, int about, DateKind kind, double step);
// Limits of exactly `count` intervals of equal width, unless there are fewer days or seconds.
std::vector<double> DivideRange(double low, double high, int count, DateKind kind = DateKind::None);

// The range that exactly `count` intervals of equal width cover, from a round number or the first day on.
std::pair<double, double> CoverRange(double low, double high, int count, DateKind kind = DateKind::None);

}  // namespace zolt
