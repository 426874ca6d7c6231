// Time scales for intervals. Their units are numbered without gaps, also before 1960; unit 0 is in the first
// days of 1960.
#pragma once

#include <cstdint>

namespace zolt {

enum class TimeScale : std::uint8_t {
  Numbers,
  Seconds,
  // Scales that consist of days:
  Days,
  Workdays,
  TenDays,     // from the 1st, 11th and 21st of a month
  HalfMonths,  // from the 1st and 16th
  Months,
  Months445,
  Months454,
  Months544,
  Weeks,  // 52 per year according to ISO 8601; the last one includes a 53rd week
};

// The working days as bits, beginning with Saturday in bit 0. Only used by Workdays, which needs at least
// one.
using WorkWeek = std::uint8_t;

// The last unit that begins at or before a valid day.
std::int32_t UnitOfDay(TimeScale scale, std::int32_t day, WorkWeek workWeek);
// The first day of a unit; for units at the ends of the calendar, it may be slightly outside.
std::int64_t DayOfUnit(TimeScale scale, std::int32_t unit, WorkWeek workWeek);

}  // namespace zolt
