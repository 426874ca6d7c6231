// Weeks of a year, and retail calendars, whose months consist of whole weeks.
#pragma once

#include <array>
#include <cstdint>

#include "host/api/calendar.h"

namespace zolt {

// Division rounding towards negative infinity.
constexpr std::int64_t FloorDivide(std::int64_t number, std::int64_t divisor) {
  return number / divisor - (number % divisor < 0);
}
constexpr std::int64_t FloorModulo(std::int64_t number, std::int64_t divisor) {
  return number - FloorDivide(number, divisor) * divisor;
}

// The time between two dates.
struct DayCount {
  std::int64_t days;
  double years;  // each day counts as 1/365 or 1/366, depending on its year
};

// The time from one date (inclusive) to a later one (exclusive). Years divisible by 4000 count as leap years.
DayCount diff_actact(const CalendarDate& from, const CalendarDate& to);

// Week numbers treat years divisible by 4000 as leap years. This affects only the ISO 8601 weeks of the year
// 8000, where week 10 follows week 8.
CalendarWeek WeekOf(std::int32_t day);
// The inverse of WeekOf. The year must be valid; week and weekday may be outside the year.
std::int64_t DayOfWeek(std::int32_t year, std::int64_t week, std::int64_t weekday);

// Quarters have months of 4, 4 and 5 weeks, or in another order; a 53rd week belongs to the last month of the
// year.
struct RetailCalendar {
  std::array<std::int8_t, 12> weeksBefore;  // weeks before each month

  CalendarDate DateOf(std::int32_t day) const;
  std::int64_t FirstDayOf(std::int32_t year, std::int32_t month) const;
};

// `pattern` is 445, 454 or 544; returns null for other numbers.
const RetailCalendar* FindRetailCalendar(std::int32_t pattern);

}  // namespace zolt
