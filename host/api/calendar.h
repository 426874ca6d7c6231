// The calendar of dates, which count days from Friday, 1 January 1960. The Gregorian rule holds for all
// years, 1582 included, and years divisible by 4000 are common ones.
#pragma once

#include <cstdint>

namespace zolt {

inline constexpr std::int32_t kFirstDay = -138061;  // 1 January 1582
inline constexpr std::int32_t kLastDay = 6589335;   // 31 December 20000

struct CalendarDate {
  std::int32_t year;
  std::int32_t month;  // 1 to 12
  std::int32_t day;    // 1 to 31

  friend bool operator==(const CalendarDate&, const CalendarDate&) = default;
};

// ISO 8601: weeks begin on Monday, and week 1 holds the first Thursday of its year.
struct CalendarWeek {
  std::int32_t year;
  std::int32_t week;     // 1 to 53
  std::int32_t weekday;  // 1 Monday to 7 Sunday

  friend bool operator==(const CalendarWeek&, const CalendarWeek&) = default;
};

constexpr bool IsLeapYear(std::int32_t year) {
  return year % 4 == 0 && (year % 100 != 0 || (year % 400 == 0 && year % 4000 != 0));
}
std::int32_t DaysInMonth(std::int32_t year, std::int32_t month);

// The day before 1 January: a day less this one is its place in the year, from 1 on.
constexpr std::int32_t DayBeforeYear(std::int32_t year) {
  const std::int32_t past = year - 1;
  return 365 * year + past / 4 - past / 100 + past / 400 - past / 4000 - 715875;
}

// These take valid dates only: days from kFirstDay to kLastDay, months and days that exist.
std::int32_t DayOf(const CalendarDate& date);
std::int32_t YearOf(std::int32_t day);
CalendarDate CalendarDateOf(std::int32_t day);
CalendarWeek CalendarWeekOf(std::int32_t day);
std::int32_t WeekdayOf(std::int32_t day);  // 1 Monday to 7 Sunday

}  // namespace zolt
