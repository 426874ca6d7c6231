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
#include "host/api/export.h"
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

// Returns an IntervalStatus; a descriptor is changed only by a name that is valid. A negative length means
// that a NUL ends the name. Custom intervals are found only when the descriptor comes with code 65 and the
// sets to look in: that of its `customDefs`, then `customSet`.
ZOLT_EXPORT std::int32_t qjzintstr(const zolt::QJChar* name, std::int32_t length,
                                   zolt::QJIntervalDesc* interval);
// The interval that the shift counts in: months for YEAR, days for WEEK. 2 for an unknown code.
ZOLT_EXPORT std::int32_t qjzintshft(const zolt::QJIntervalDesc* interval, zolt::QJIntervalDesc* shift);
// A standard interval by its code. 1 when there is none.
ZOLT_EXPORT std::int32_t qjzintic(std::int32_t code, zolt::QJIntervalDesc* interval);

// How many intervals begin after `from` and not after `to`; negative when `to` is the earlier one.
ZOLT_EXPORT double qjzintck2(double from, double to, const zolt::QJIntervalDesc* interval);
// The beginning of the interval that lies n after the one of `start`.
ZOLT_EXPORT double qjzintnx2(double start, double n, const zolt::QJIntervalDesc* interval);
// The same, placed by the first letter of the alignment: Beginning, Middle, End, or Same position as `start`
// has in its own interval, counted in units of `shift`. That is the one of qjzintshft when it is null or has
// code 0; who asks for many positions makes it once.
ZOLT_EXPORT double qjzintnx3(double start, double n, const zolt::QJIntervalDesc* interval,
                             const zolt::QJChar* alignment, const zolt::QJIntervalDesc* shift);
