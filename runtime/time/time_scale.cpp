/*
 * Converts between days, counted from 1 January 1960, and numbers of units on a scale. UnitOfDay
 * numbers the unit that holds a day and DayOfUnit returns the first day of a unit, so their cases
 * must change together. Parts of months are numbered as the month times 3 or 2 plus the part.
 * Division rounds downwards throughout, which keeps the numbering free of gaps where it is
 * negative.
 */
#include "runtime/time/time_scale.h"

#include <algorithm>
#include <bit>

#include "host/api/calendar.h"
#include "runtime/time/weeks.h"

namespace zolt {
namespace {

constexpr std::int32_t kFirstYear = 1960;
constexpr std::int32_t kWeeks = 52;

std::int32_t MonthOf(const CalendarDate& date) { return (date.year - kFirstYear) * 12 + date.month - 1; }

struct YearAndMonth {
  std::int32_t year;
  std::int32_t month;
};

// Inverse of MonthOf. Month -1 gives quotient -1 and remainder 11, which is December 1959;
// truncating division would give month 0 of 1960.
YearAndMonth Split(std::int64_t month) {
  return {static_cast<std::int32_t>(FloorDivide(month, 12)) + kFirstYear,
          static_cast<std::int32_t>(FloorModulo(month, 12)) + 1};
}

std::int32_t DayOfMonth(std::int64_t month, std::int32_t day) {
  const auto [year, monthOfYear] = Split(month);
  return DayOf({year, monthOfYear, day});
}

// Whatever is not 445 or 454 gets 544, so this is meant for the three retail scales. All three
// patterns are known, hence the pointer is not null.
const RetailCalendar& RetailCalendarOf(TimeScale scale) {
  return *FindRetailCalendar(scale == TimeScale::Months445 ? 445 : scale == TimeScale::Months454 ? 454 : 544);
}

// Day 0 is a Friday: working weeks begin on day 1 and every seven days after it.
std::int32_t WorkdayOf(std::int32_t day, WorkWeek workWeek) {
  const auto week = static_cast<std::int32_t>(FloorDivide(day - 1, 7));
  // One bit for each day from Saturday to this one. With Monday to Friday as workdays (bits 2 to
  // 6), day 0 is in week -1 at place 6 and gets -5 + 5 = 0. The Saturday after it also gets 0, as
  // no workday has begun since.
  const unsigned begun = (2u << (day - 1 - week * 7)) - 1;
  return week * std::popcount(workWeek) + std::popcount(workWeek & begun);
}

// Inverse of WorkdayOf for working days. The number of workdays is a divisor here and must not be
// 0.
std::int64_t DayOfWorkday(std::int32_t workday, WorkWeek workWeek) {
  const int count = std::popcount(workWeek);
  const std::int64_t week = FloorDivide(workday - 1, count);
  unsigned left = workWeek;
  // Clears the earliest workdays of the week until the wanted one is the lowest bit. Workday 0 of
  // Monday to Friday: week -1, four bits cleared, bit 6 is left, and -7 + 1 + 6 is day 0.
  for (std::int64_t past = workday - 1 - week * count; past > 0; --past) left &= left - 1;
  return week * 7 + 1 + std::countr_zero(left);
}

}  // namespace

std::int32_t UnitOfDay(TimeScale scale, std::int32_t day, WorkWeek workWeek) {
  switch (scale) {
    case TimeScale::Numbers:
    case TimeScale::Seconds:
    case TimeScale::Days: return day;
    case TimeScale::Workdays: return WorkdayOf(day, workWeek);
    case TimeScale::TenDays: {
      const CalendarDate date = CalendarDateOf(day);
      // 25 February 1960 gets 1 * 3 + 2 = 5. The last part takes the days after the 20th, however
      // many there are.
      return MonthOf(date) * 3 + (date.day > 10) + (date.day > 20);
    }
    case TimeScale::HalfMonths: {
      const CalendarDate date = CalendarDateOf(day);
      return MonthOf(date) * 2 + (date.day > 15);
    }
    case TimeScale::Months: return MonthOf(CalendarDateOf(day));
    case TimeScale::Months445:
    case TimeScale::Months454:
    case TimeScale::Months544: return MonthOf(RetailCalendarOf(scale).DateOf(day));
    case TimeScale::Weeks: {
      const CalendarWeek week = WeekOf(day);
      // Week 53 shares the unit of week 52, which then lasts 14 days. The year is that of the
      // week, which can differ from the date's around New Year.
      return (week.year - kFirstYear) * kWeeks + std::min(week.week, kWeeks) - 1;
    }
  }
  return day;
}

std::int64_t DayOfUnit(TimeScale scale, std::int32_t unit, WorkWeek workWeek) {
  switch (scale) {
    case TimeScale::Numbers:
    case TimeScale::Seconds:
    case TimeScale::Days: return unit;
    case TimeScale::Workdays: return DayOfWorkday(unit, workWeek);
    case TimeScale::TenDays:
      return DayOfMonth(FloorDivide(unit, 3), static_cast<std::int32_t>(FloorModulo(unit, 3)) * 10 + 1);
    case TimeScale::HalfMonths:
      return DayOfMonth(FloorDivide(unit, 2), static_cast<std::int32_t>(FloorModulo(unit, 2)) * 15 + 1);
    case TimeScale::Months: return DayOfMonth(unit, 1);
    case TimeScale::Months445:
    case TimeScale::Months454:
    case TimeScale::Months544: {
      const auto [year, month] = Split(unit);
      return RetailCalendarOf(scale).FirstDayOf(year, month);
    }
    case TimeScale::Weeks:
      return DayOfWeek(static_cast<std::int32_t>(FloorDivide(unit, kWeeks)) + kFirstYear,
                       FloorModulo(unit, kWeeks) + 1, 1);
  }
  return unit;
}

}  // namespace zolt
