// Date and time intervals. A name says what they are: MONTH, WEEK2.3 (every second week, from its third day),
// DTDAY (days of datetimes), WEEKDAY67W (without Friday and Saturday), or the name of intervals that a user
// has listed. Values are days since 1 January 1960, seconds since its midnight, or plain numbers.
//
// Intervals are numbered: a count is the difference of two numbers, a step goes to the interval of another
// number. What can't be counted or reached is the missing value ".".
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "host/api/custom_intervals.h"
#include "host/api/text.h"

namespace zolt {

// A parsed interval. It is copied freely and owns nothing; custom intervals belong to their set.
struct QJIntervalDesc {
  std::int32_t kind;          // of the values: 'd' dates, 's' datetimes, 'o' observations, 'u' any
  std::uint8_t code;          // of an IntervalType
  std::int32_t multiplier;    // 1 or more
  std::int32_t shiftIndex;    // intervals begin so many shift units later; 0 or more
  std::uint8_t workdayCount;  // of a week, for WEEKDAY
  std::array<std::uint8_t, 7> weekendDays;  // 1 for a day without work, from Sunday on
  std::array<QJChar, 21> name;              // as the caller wrote it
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

// The sets that may know a name as a custom interval, in the order in which they are asked. They may be null.
using CustomIntervalSets = std::array<const QJCustomIntervalSet*, 2>;

// Changes the descriptor only for a name that is valid.
IntervalStatus ParseInterval(TextView name, const CustomIntervalSets& sets, QJIntervalDesc& interval);
// The interval that the shift counts in: months for YEAR, days for WEEK. All zero for an unknown code.
QJIntervalDesc ShiftIntervalOf(const QJIntervalDesc& interval);

// How many intervals begin after `from` and not after `to`; negative when `to` is the earlier one.
double CountIntervals(double from, double to, const QJIntervalDesc& interval);

// A place in the interval that lies n after the one of `start`. The values are letters by which callers know
// them; any other letter is the beginning.
enum class Alignment : QJChar { Beginning = U'B', Middle = U'M', End = U'E' };
double StepIntervals(double start, double n, const QJIntervalDesc& interval,
                     Alignment alignment = Alignment::Beginning);
// The place that `start` has in its own interval, counted in units of `shift`, which is that of
// ShiftIntervalOf or another one for the same kind of values.
double StepToSamePosition(double start, double n, const QJIntervalDesc& interval,
                          const QJIntervalDesc& shift);

// Whole values from `first` to `last` lie in one interval: the same steps lead them to the same beginning,
// middle or end, and they count the same. Whoever asks about many values in order keeps these and what came
// of them.
struct IntervalBounds {
  double first = HUGE_VAL;
  double last = -HUGE_VAL;

  bool Hold(double value) const { return value >= first && value <= last; }
};

IntervalBounds BoundsOf(double value, const QJIntervalDesc& interval);

}  // namespace zolt
