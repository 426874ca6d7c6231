// Limits of intervals as people would choose them: round numbers, or the beginnings of months and years.
#pragma once

#include <vector>

#include "runtime/time/date_formats.h"

namespace zolt {

// The limits of about so many intervals, one more than these. The first and the last one are those of the
// values.
std::vector<double> ChooseLimits(double low, double high, int about, DateKind kind = DateKind::None);
// Of exactly so many intervals of equal width, unless there are fewer days or seconds.
std::vector<double> DivideRange(double low, double high, int count, DateKind kind = DateKind::None);

}  // namespace zolt
