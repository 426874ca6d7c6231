// Scales to measure intervals on. Their marks are numbered without gaps, also before 1960; mark 0 is in the
// first days of 1960.
#pragma once

#include <cstdint>

namespace zolt {

enum class TimeScale : std::uint8_t {
  Numbers,
  Seconds,
  // The scales of days:
  Days,
  Workdays,
  TenDays,     // from the 1st, 11th and 21st of a month
  HalfMonths,  // from the 1st and 16th
  Months,
  Months445,
  Months454,
  Months544,
  Weeks,  // 52 a year of ISO 8601; the last one takes in a 53rd week
};

// The working days from Saturday to Friday, from bit 0 on. Only Workdays needs them, and at least one.
using WorkWeek = std::uint8_t;

// The last mark that isn't after a valid day.
std::int32_t MarkOfDay(TimeScale scale, std::int32_t day, WorkWeek workWeek);
// The day of a mark, which may lie a little outside the calendar when the mark is near its ends.
std::int64_t DayOfMark(TimeScale scale, std::int32_t mark, WorkWeek workWeek);

}  // namespace zolt
