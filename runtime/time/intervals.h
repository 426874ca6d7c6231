// Date and time intervals, specified by name: MONTH, WEEK2.3 (every second week, beginning with its third
// day), DTDAY (days of datetimes), WEEKDAY67W (weekdays without Friday and Saturday), or the name of a custom
// interval. Values are days since 1 January 1960, seconds since midnight of that day, or plain numbers.
//
// Intervals are numbered consecutively: counting subtracts two numbers, stepping adds to one. Results that
// are undefined or outside the calendar are the missing value ".".
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "host/api/custom_intervals.h"
#include "host/api/text.h"

namespace zolt {

// A parsed interval. It can be copied freely; the definitions of custom intervals are owned by their set.
struct QJIntervalDesc {
  std::int32_t kind;          // kind of values: 'd' dates, 's' datetimes, 'o' observations, 'u' any
  std::uint8_t code;          // see IntervalType
  std::int32_t multiplier;    // 1 or more
  std::int32_t shiftIndex;    // number of shift units by which intervals begin later; 0 or more
  std::uint8_t workdayCount;  // workdays per week, for WEEKDAY
  std::array<std::uint8_t, 7> weekendDays;  // 1 for weekend days, beginning with Sunday
  std::array<QJChar, 21> name;              // as specified by the caller
  std::int16_t nameLength;
  const QJCustomIntervalDefs* customDefs;
  const QJCustomIntervalSet* customSet;
  std::int16_t customFormatWidth;
  std::int16_t customFormatLength;
  std::array<QJChar, 9> customFormatName;

  TextView Name() const { return {name.data(), static_cast<std::size_t>(nameLength)}; }
};

inline constexpr std::uint8_t kCustomInterval = 65;

enum IntervalStatus : std::int32_t {
  kIntervalParsed = 0,
  kBadMultiplier = 1,
  kBadShift = 2,
  kBadNameLength = 101,
  kBadNameCharacter = 102,
  kUnknownInterval = 103,
  kNoIntervalName = 1001,
};

// Sets of custom intervals in which a name is looked up, in this order. They may be null.
using CustomIntervalSets = std::array<const QJCustomIntervalSet*, 2>;

// Changes `interval` only if the name is valid.
IntervalStatus ParseInterval(TextView name, const CustomIntervalSets& sets, QJIntervalDesc& interval);
// The interval in which shifts are counted: months for YEAR, days for WEEK. All zero for an unknown code.
QJIntervalDesc ShiftIntervalOf(const QJIntervalDesc& interval);

// The number of intervals that begin after `from` and not after `to`; negative if `to` is earlier.
double CountIntervals(double from, double to, const QJIntervalDesc& interval);

// Returns a position in the nth interval after that of `start`. Callers may convert the alignment from a
// letter; unknown letters mean the beginning.
enum class Alignment : QJChar { Beginning = U'B', Middle = U'M', End = U'E' };
double StepIntervals(double start, double n, const QJIntervalDesc& interval,
                     Alignment alignment = Alignment::Beginning);
// Moves `start` to the same position in another interval. The position is counted in units of `shift`,
// usually ShiftIntervalOf(interval).
double StepToSamePosition(double start, double n, const QJIntervalDesc& interval,
                          const QJIntervalDesc& shift);

// All integers from `first` to `last` are in the same interval and have the same results of counting and
// stepping. Callers that process many values in order can cache these bounds with their results.
struct IntervalBounds {
  double first = HUGE_VAL;
  double last = -HUGE_VAL;

  bool Hold(double value) const { return value >= first && value <= last; }
};

IntervalBounds BoundsOf(double value, const QJIntervalDesc& interval);

}  // namespace zolt
