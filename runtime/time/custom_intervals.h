// Arithmetic on custom intervals, which users define in a table. With a multiplier and a shift, an interval
// consists of several rows. Interval 0 is everything before the first one, and the range after the last row
// counts as another row; so values outside the table can be counted, but not those in a gap between rows.
#pragma once

#include <optional>

#include "runtime/time/interval_formats.h"
#include "runtime/time/intervals.h"

namespace zolt {

// One interval of the sequence, with its number and bounds.
struct CustomInterval {
  double identifier;
  double begin;   // kBeforeIntervals if it is unbounded
  double end;     // kAfterIntervals if it is unbounded
  double season;  // for single rows
};

// Two kinds of missing values represent positions outside the table, which a column may contain.
inline bool IsCustomValue(double value) {
  return !IsMissing(value) || IsPlace(value, kAfterIntervals) || IsPlace(value, kBeforeIntervals);
}

// The name given by the user, without multiplier and shift.
TextView CustomNameOf(const QJIntervalDesc& interval);

// Returns the definitions cached by the parser, or else those of the interval's set or the host's. If there
// are none, the first function returns the reason and the second one null.
Status LoadDefinitions(const QJIntervalDesc& interval, const QJCustomIntervalDefs*& definitions);
const QJCustomIntervalDefs* DefinitionsOf(const QJIntervalDesc& interval);

// The interval with this identifier; kLastInterval means the interval of the last row.
std::optional<CustomInterval> getIndexC(const QJIntervalDesc& interval, double identifier);
// The interval that contains a value, which may be one of the missing values that represent positions.
std::optional<CustomInterval> findIndexC(const QJIntervalDesc& interval, double value);
// The nth interval after the one that contains the value. A missing n counts as 0.
std::optional<CustomInterval> StepCustom(const QJIntervalDesc& interval, double value, double n);

// Number of intervals from that of one value to that of another.
double CountCustom(const QJIntervalDesc& interval, double from, double to);

std::optional<IntervalFormat> FormatOfCustom(const QJIntervalDesc& interval);

// The smallest or largest value of a table, and its location.
struct TableBound {
  double value = kMissing;
  std::int32_t row = -1;
  std::int32_t column = ' ';  // 'B' for beginnings, 'E' for ends
};

TableBound LowBound(const QJCustomIntervalDefs& rows);
TableBound HighBound(const QJCustomIntervalDefs& rows);

// Locates a value among the rows in their original order. The result is the row that contains it, or ".B"
// before the rows, ".A" after them and ".H" in a gap between two rows.
struct RawPlace {
  double result;
  double row;
  double begin;
  double end;
};

std::optional<RawPlace> FindRawPlace(const QJCustomIntervalDefs& rows, double value);

}  // namespace zolt
