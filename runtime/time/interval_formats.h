// The formats that suit the values of an interval: years for YEAR, a month and a year for MONTH.
#pragma once

#include <string_view>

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

// The other way round: the interval whose values have one text in a format of this width, such as DTMONTH for
// DTYYMMD7. Empty for formats that tell days of the calendar or more, and for those that aren't of time.
std::string_view IntervalOf(TextView format, int width);

}  // namespace zolt
