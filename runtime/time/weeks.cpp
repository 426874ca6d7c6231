/*
 * Translates between days and numbered weeks, and builds retail months from whole weeks. WeekOf
 * and DayOfWeek both handle the shifted numbers of the year 8000, so RetailCalendar, which relies
 * on them, has no special case. Apart from that, diff_actact splits the days between two dates
 * into those of common and of leap years.
 */
#include "runtime/time/weeks.h"

#include <chrono>

namespace zolt {
namespace {

// Running sums of the lengths: 4, 4 + 4 = 8, 8 + 5 = 13, and so on for each quarter.
constexpr RetailCalendar k445{{0, 4, 8, 13, 17, 21, 26, 30, 34, 39, 43, 47}};
constexpr RetailCalendar k454{{0, 4, 9, 13, 17, 22, 26, 30, 35, 39, 43, 48}};
constexpr RetailCalendar k544{{0, 5, 9, 13, 18, 22, 26, 31, 35, 39, 44, 48}};

constexpr std::int32_t kShiftedYear = 8000;
constexpr std::int32_t kSkippedWeek = 9;

// The number of days before a date since the year 0, in common and in leap years.
struct DaysBefore {
  std::int64_t common;
  std::int64_t leap;
};

DaysBefore Count(const CalendarDate& date) {
  using namespace std::chrono;
  const auto january = sys_days(year(date.year) / 1 / 1);
  const auto day = sys_days(year(date.year) / date.month / 1) + days(date.day - 1);
  const std::int64_t past = date.year - 1;
  const std::int64_t leapYears = past / 4 - past / 100 + past / 400;
  DaysBefore before{(past - leapYears) * 365, leapYears * 366};
  (year(date.year).is_leap() ? before.leap : before.common) += (day - january).count();
  return before;
}

}  // namespace

DayCount diff_actact(const CalendarDate& from, const CalendarDate& to) {
  const DaysBefore first = Count(from), second = Count(to);
  // From 1 July 1999 to 1 July 2000 there are 184 common and 182 leap days: 366 days, or about
  // 1.0014 years.
  const std::int64_t common = second.common - first.common, leap = second.leap - first.leap;
  return {common + leap, static_cast<double>(common) / 365 + static_cast<double>(leap) / 366};
}

CalendarWeek WeekOf(std::int32_t day) {
  CalendarWeek week = CalendarWeekOf(day);
  if (week.year == kShiftedYear && week.week >= kSkippedWeek) ++week.week;
  return week;
}

std::int64_t DayOfWeek(std::int32_t year, std::int64_t week, std::int64_t weekday) {
  constexpr std::int32_t kMonday = 3;
  // Undoes the shift of WeekOf. Week 9 gives the same Monday as week 10, so the third month of
  // 445, which begins after 8 weeks, still has a first day.
  if (year == kShiftedYear && week > kSkippedWeek) --week;
  const std::int64_t inFirstWeek = DayOf({year, 1, 4});
  // 4 January is always in week 1. In 1961 it is day 369, two days after a Monday, so week 1
  // begins on day 367.
  return inFirstWeek - FloorModulo(inFirstWeek - kMonday, 7) + 7 * (week - 1) + weekday - 1;
}

CalendarDate RetailCalendar::DateOf(std::int32_t day) const {
  const CalendarWeek week = WeekOf(day);
  // Searching backwards stops at month 1 at the latest, with 0 weeks before it. Week 53 stays in
  // month 12; in 445 its days are 36 to 42.
  std::int32_t month = 12;
  while (week.week <= weeksBefore[static_cast<std::size_t>(month - 1)]) --month;
  const std::int32_t past = weeksBefore[static_cast<std::size_t>(month - 1)];
  return {week.year, month, (week.week - 1 - past) * 7 + week.weekday};
}

std::int64_t RetailCalendar::FirstDayOf(std::int32_t year, std::int32_t month) const {
  return DayOfWeek(year, weeksBefore[static_cast<std::size_t>(month - 1)] + 1, 1);
}

const RetailCalendar* FindRetailCalendar(std::int32_t pattern) {
  switch (pattern) {
    case 445: return &k445;
    case 454: return &k454;
    case 544: return &k544;
    default: return nullptr;
  }
}

}  // namespace zolt
