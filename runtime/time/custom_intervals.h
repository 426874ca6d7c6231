// Arithmetic on the intervals that users have listed. With a multiplier and a shift an interval takes in
// several rows. Interval 0 is all that lies before the first one, and what lies after the last row counts as
// a row of its own; so values outside the table are counted too, but not those in a hole between rows.
#pragma once

#include <optional>

#include "runtime/time/interval_formats.h"
#include "runtime/time/intervals.h"

namespace zolt {

struct CustomInterval {
  double identifier;
  double begin;   // kBeforeIntervals when there is none
  double end;     // kAfterIntervals when there is none
  double season;  // of a single row
};

// Of the missing values only two stand for places that a column may hold.
inline bool IsCustomValue(double value) {
  return !IsMissing(value) || IsPlace(value, kAfterIntervals) || IsPlace(value, kBeforeIntervals);
}

// What the user called the interval: the name without multiplier and shift.
TextView CustomNameOf(const QJIntervalDesc& interval);

// The definitions that the parser left, or else those that the interval has in its set or in the host's. Null
// when there are none; the first form says why.
Status LoadDefinitions(const QJIntervalDesc& interval, const QJCustomIntervalDefs*& definitions);
const QJCustomIntervalDefs* DefinitionsOf(const QJIntervalDesc& interval);

// The interval with an identifier; kLastInterval is the one of the last row.
std::optional<CustomInterval> getIndexC(const QJIntervalDesc& interval, double identifier);
// The interval that holds a value, which may be one of the places that missing values stand for.
std::optional<CustomInterval> findIndexC(const QJIntervalDesc& interval, double value);
// The interval n after the one that holds a value. A missing n is 0.
std::optional<CustomInterval> StepCustom(const QJIntervalDesc& interval, double value, double n);

// From the interval of one value to that of another.
double CountCustom(const QJIntervalDesc& interval, double from, double to);

std::optional<IntervalFormat> FormatOfCustom(const QJIntervalDesc& interval);

// The smallest or the largest value of a table, and where it stands.
struct TableBound {
  double value = kMissing;
  std::int32_t row = -1;
  std::int32_t column = ' ';  // 'B' for beginnings, 'E' for ends
};

TableBound LowBound(const QJCustomIntervalDefs& rows);
TableBound HighBound(const QJCustomIntervalDefs& rows);

// Where a value lies among the rows as they stand in the table. The result is the row that holds it, or ".B"
// before the rows, ".A" after them and ".H" in a hole between two.
struct RawPlace {
  double result;
  double row;
  double begin;
  double end;
};

std::optional<RawPlace> FindRawPlace(const QJCustomIntervalDefs& rows, double value);

}  // namespace zolt
