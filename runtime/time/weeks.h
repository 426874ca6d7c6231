// Weeks of a year, and the retail calendars that make months of whole weeks.
#pragma once

#include <array>
#include <cstdint>

#include "host/api/calendar.h"

namespace zolt {

// Rounded down, also for negative numbers.
constexpr std::int64_t FloorDivide(std::int64_t number, std::int64_t divisor) {
  return number / divisor - (number % divisor < 0);
}
constexpr std::int64_t FloorModulo(std::int64_t number, std::int64_t divisor) {
  return number - FloorDivide(number, divisor) * divisor;
}

struct DayCount {
  std::int64_t days;
  double years;  // each day counts as 1/365 or 1/366, by its own year
};

// From one date, counted, to a later one, not counted. Years divisible by 4000 are leap years here.
DayCount diff_actact(const CalendarDate& from, const CalendarDate& to);

// Week numbers take years divisible by 4000 for leap years. Of the weeks of ISO 8601 that changes those of
// 8000 alone: week 10 follows week 8 there.
CalendarWeek WeekOf(std::int32_t day);
// The way back from WeekOf. Years are those of valid days, weeks and weekdays may lie outside the year.
std::int64_t DayOfWeek(std::int32_t year, std::int64_t week, std::int64_t weekday);

// A quarter has months of 4, 4 and 5 weeks, or in another order; the year's last month takes a 53rd week.
struct RetailCalendar {
  std::array<std::int8_t, 12> weeksBefore;  // each month

  CalendarDate DateOf(std::int32_t day) const;
  std::int64_t FirstDayOf(std::int32_t year, std::int32_t month) const;
};

// 445, 454 or 544; null for any other number.
const RetailCalendar* FindRetailCalendar(std::int32_t pattern);

}  // namespace zolt
