// Suitable formats for the values of an interval: years for YEAR, month and year for MONTH.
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
// More specific formats for times of day, given the value, only the length of the interval, or the range of
// values.
IntervalFormat FormatOfValue(const QJIntervalDesc* interval, double value);
IntervalFormat FormatOfLength(const QJIntervalDesc* interval);
IntervalFormat FormatOfSpan(const QJIntervalDesc* interval, double first, double second);

// The inverse: the interval whose values have the same text in a format of this width, such as DTMONTH for
// DTYYMMD7. Empty for formats that show single days or more detail, and for other formats.
std::string_view IntervalOf(TextView format, int width);

}  // namespace zolt
