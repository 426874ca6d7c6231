// Calendar arithmetic. Dates are days since Friday, 1 January 1960. The Gregorian calendar applies to all
// years, including 1582, and years divisible by 4000 are common years. All functions are inline because rows
// are grouped and formatted by dates: a call would cost as much as the arithmetic.
#pragma once

#include <cstdint>

namespace zolt {

inline constexpr std::int32_t kFirstDay = -138061;  // 1 January 1582
inline constexpr std::int32_t kLastDay = 6589335;   // 31 December 20000
inline constexpr double kDayLength = 86400;         // length of a day in datetimes, which count seconds

enum class DateKind { None, Dates, DateTimes };  // of numbers: days or seconds since 1960

struct CalendarDate {
  std::int32_t year;
  std::int32_t month;  // 1 to 12
  std::int32_t day;    // 1 to 31

  friend bool operator==(const CalendarDate&, const CalendarDate&) = default;
};

// ISO 8601: weeks begin on Monday, and week 1 contains the first Thursday of the year.
struct CalendarWeek {
  std::int32_t year;
  std::int32_t week;     // 1 to 53
  std::int32_t weekday;  // 1 Monday to 7 Sunday

  friend bool operator==(const CalendarWeek&, const CalendarWeek&) = default;
};

inline constexpr std::int32_t kDaysBeforeMonth[2][13] = {
    {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365},
    {0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335, 366},
};

constexpr bool IsLeapYear(std::int32_t year) {
  return year % 4 == 0 && (year % 100 != 0 || (year % 400 == 0 && year % 4000 != 0));
}

// The day before 1 January. The difference to a day of the year is its ordinal number, starting with 1.
constexpr std::int32_t DayBeforeYear(std::int32_t year) {
  const std::int32_t past = year - 1;
  return 365 * year + past / 4 - past / 100 + past / 400 - past / 4000 - 715875;
}

// The following functions require valid dates: days from kFirstDay to kLastDay, and existing months and days.

constexpr std::int32_t DaysInMonth(std::int32_t year, std::int32_t month) {
  const auto& before = kDaysBeforeMonth[IsLeapYear(year)];
  return before[month] - before[month - 1];
}

constexpr std::int32_t DayOf(const CalendarDate& date) {
  return DayBeforeYear(date.year) + kDaysBeforeMonth[IsLeapYear(date.year)][date.month - 1] + date.day;
}

// Years begin in March here, so that the leap day is the last of its year and divisions by the mean lengths
// of centuries, years and months give exact integers. The constants are these lengths multiplied by powers of
// 2 (Neri and Schneider, Euclidean affine functions and their application to calendar algorithms).
constexpr CalendarDate CalendarDateOf(std::int32_t day) {
  // First adds the leap days that years divisible by 4000 don't have.
  constexpr std::int32_t kSinceYear0 = 715815;
  constexpr std::uint32_t kFourThousandYears = 1460969;
  const auto sinceYear0 = static_cast<std::uint32_t>(day + kSinceYear0);
  const std::uint32_t days = sinceYear0 + sinceYear0 / kFourThousandYears;

  const std::uint32_t quarters = 4 * days + 3;
  const std::uint32_t century = quarters / 146097;
  const std::uint64_t scaled = std::uint64_t{2939745} * ((quarters % 146097) | 3);
  const auto yearOfCentury = static_cast<std::uint32_t>(scaled >> 32);
  const std::uint32_t dayOfYear = static_cast<std::uint32_t>(scaled) / 2939745 / 4;
  const std::uint32_t monthAndDay = 2141 * dayOfYear + 197913;
  const std::uint32_t isNextYear = dayOfYear >= 306;
  return {static_cast<std::int32_t>(100 * century + yearOfCentury + isNextYear),
          static_cast<std::int32_t>((monthAndDay >> 16) - 12 * isNextYear),
          static_cast<std::int32_t>((monthAndDay & 0xFFFF) / 2141 + 1)};
}

constexpr std::int32_t YearOf(std::int32_t day) { return CalendarDateOf(day).year; }

constexpr std::int32_t WeekdayOf(std::int32_t day) {  // 1 Monday to 7 Sunday
  constexpr std::int32_t kMonday = kFirstDay - 4;
  return (day - kMonday) % 7 + 1;
}

constexpr CalendarWeek CalendarWeekOf(std::int32_t day) {
  // A week belongs to the year of its Thursday.
  const std::int32_t weekday = WeekdayOf(day);
  const std::int32_t thursday = day - weekday + 4;
  const std::int32_t year = YearOf(thursday);
  return {year, (thursday - DayBeforeYear(year) - 1) / 7 + 1, weekday};
}

}  // namespace zolt
