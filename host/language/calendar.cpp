/*
 * Converts day numbers to years, dates, weekdays and ISO weeks, and dates back to day numbers.
 * YearOf is the base of the other conversions: subtracting DayBeforeYear leaves the day of the
 * year, counted from 1, which the table of month starts or a division by 7 splits further.
 */
#include "host/api/calendar.h"

namespace zolt {
namespace {

// The row is chosen by IsLeapYear. The 13th entry is the length of the year, which DaysInMonth
// needs for December.
constexpr std::int32_t kDaysBeforeMonth[2][13] = {
    {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365},
    {0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335, 366},
};

}  // namespace

std::int32_t DaysInMonth(std::int32_t year, std::int32_t month) {
  const auto& before = kDaysBeforeMonth[IsLeapYear(year)];
  return before[month] - before[month - 1];
}

std::int32_t DayOf(const CalendarDate& date) {
  return DayBeforeYear(date.year) + kDaysBeforeMonth[IsLeapYear(date.year)][date.month - 1] + date.day;
}

std::int32_t YearOf(std::int32_t day) {
  // The mean length of a year misses by one at most.
  auto year = static_cast<std::int32_t>((std::int64_t{day} + 715875) * 10000 / 3652425);
  if (day <= DayBeforeYear(year)) --year;
  if (day > DayBeforeYear(year + 1)) ++year;
  return year;
}

CalendarDate CalendarDateOf(std::int32_t day) {
  const std::int32_t year = YearOf(day);
  const std::int32_t dayOfYear = day - DayBeforeYear(year);
  const auto& before = kDaysBeforeMonth[IsLeapYear(year)];
  // No month is longer than 31 days, so the estimate is never too high, and at most one too low.
  // Day 60 of a common year gives month 2, but 60 > 59 corrects it to March 1.
  std::int32_t month = (dayOfYear - 1) / 31 + 1;
  if (dayOfYear > before[month]) ++month;
  return {year, month, dayOfYear - before[month - 1]};
}

std::int32_t WeekdayOf(std::int32_t day) {
  // A Monday before the first day of the calendar, so that the remainder can't be negative.
  constexpr std::int32_t kMonday = kFirstDay - 4;
  return (day - kMonday) % 7 + 1;
}

CalendarWeek CalendarWeekOf(std::int32_t day) {
  // A week belongs to the year of its Thursday.
  const std::int32_t weekday = WeekdayOf(day);
  const std::int32_t thursday = day - weekday + 4;
  const std::int32_t year = YearOf(thursday);
  return {year, (thursday - DayBeforeYear(year) - 1) / 7 + 1, weekday};
}

}  // namespace zolt
