// The formats that suit the values of an interval: years for YEAR, a month and a year for MONTH.
#pragma once

#include "runtime/time/intervals.h"

namespace zolt {

struct IntervalFormat {
  TextView name;
  std::int16_t width;
  std::int16_t shortWidth;

  friend bool operator==(const IntervalFormat&, const IntervalFormat&) = default;
};

IntervalFormat FormatOf(const QJIntervalDesc* interval);
// For times of day these know more: the value, the interval's length alone, or the span to be shown.
IntervalFormat FormatOfValue(const QJIntervalDesc* interval, double value);
IntervalFormat FormatOfLength(const QJIntervalDesc* interval);
IntervalFormat FormatOfSpan(const QJIntervalDesc* interval, double first, double second);

}  // namespace zolt
