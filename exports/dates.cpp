/*
 * Converts between day numbers, calendar dates, Julian dates, weeks and times of day. Input passes
 * through the Read functions, which check ranges before they cast and return an empty optional for
 * invalid values. The exported functions compute with the result, or report missing, 0 or -1.
 * Variants with integers mostly wrap those with doubles. The one outside setting is the year
 * cutoff, which is looked up again for each two-digit year.
 */
#include "exports/dates.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "host/api/calendar.h"
#include "host/api/kernel.h"
#include "host/api/missing.h"
#include "runtime/time/weeks.h"

namespace zolt {
namespace {

constexpr std::int32_t kFirstYear = 1582;
constexpr std::int32_t kLastYear = 20000;

std::int64_t YearCutoff() {
  constexpr std::int64_t kUsual = 1926;
  NamedValue value;
  if (!Exported_QJHandle || Exported_QJHandle->GetNamedValue(U"QJ_NAME_YEARCUTOFF", value).Failed()) {
    return kUsual;
  }
  const auto* cutoff = std::get_if<std::int64_t>(&value);
  // A value of another type counts as not set. The clamp keeps the sum in ReadYear small, and the
  // range check there still refuses years outside the calendar.
  return cutoff ? std::clamp<std::int64_t>(*cutoff, 0, kLastYear + 1) : kUsual;
}

std::optional<std::int32_t> ReadYear(double year) {
  if (year >= 0 && year <= 99) {
    const std::int64_t cutoff = YearCutoff();
    // Finds the year with these two digits in the hundred years from the cutoff. With 1926, 26
    // gives -1900, remainder 0 and 1926, while 25 gives -1901, remainder 99 and 2025. The
    // difference is usually negative, so the remainder must be rounded down, not towards zero.
    year = static_cast<double>(cutoff + FloorModulo(static_cast<std::int64_t>(year) - cutoff, 100));
  }
  // Written as a negation so that NaN is refused as well, as in the checks below.
  if (!(year >= kFirstYear && year <= kLastYear)) return {};
  return static_cast<std::int32_t>(year);
}

std::optional<std::int32_t> ReadDate(double year, double month, double day) {
  const auto fullYear = ReadYear(year);
  if (!fullYear || !(month >= 1 && month <= 12)) return {};
  const auto wholeMonth = static_cast<std::int32_t>(month);
  if (!(day >= 1 && day <= DaysInMonth(*fullYear, wholeMonth))) return {};
  return DayOf({*fullYear, wholeMonth, static_cast<std::int32_t>(day)});
}

struct JulianDate {
  std::int32_t year;
  std::int32_t day;  // of the year; 0 is the last day of the previous year
};

std::optional<JulianDate> ReadJulian(double julian) {
  if (!(julian > 0 && julian <= kLastYear * 1000.0 + 365)) return {};
  const auto whole = static_cast<std::int32_t>(julian);
  const auto year = ReadYear(whole / 1000);
  const std::int32_t day = whole % 1000;
  // The last test refuses days of the first year that lie before the calendar begins.
  if (!year || day > 365 + IsLeapYear(*year) || DayBeforeYear(*year) + day < kFirstDay) return {};
  return JulianDate{*year, day};
}

std::optional<std::int32_t> ReadDay(double date) {
  if (!(date >= kFirstDay && date < kLastDay + 1)) return {};
  // Rounds down, so that half a day before day 0 is day -1. Callers that want 0 there truncate
  // first.
  return static_cast<std::int32_t>(std::floor(date));
}

double JulianOf(std::int32_t day) {
  const std::int32_t year = YearOf(day);
  // Day 0 is 1 January 1960 and the day before that year is -1, so the result is 1960001.
  return year * 1000.0 + day - DayBeforeYear(year);
}

std::int64_t ToInteger(double value) { return IsMissing(value) ? 0 : static_cast<std::int64_t>(value); }

double ToDate(std::int64_t day) {
  return day >= kFirstDay && day <= kLastDay ? static_cast<double>(day) : kMissing;
}

// The first days of a year can belong to the last week of the previous year, and the last ones to the first
// week of the next year.
std::optional<std::int32_t> ReadWeekYear(std::int32_t year) {
  // These neighbouring years are outside the calendar, but their weeks can reach into it. ToDate
  // later refuses the days that don't.
  if (year == kFirstYear - 1 || year == kLastYear + 1) return year;
  return ReadYear(year);
}

std::int64_t FirstSunday(std::int32_t year) {
  constexpr std::int32_t kSunday = 2;
  const std::int64_t inFirstWeek = DayOf({year, 1, 4});
  // 4 January is always in the first ISO week, so this is the last Sunday up to that date. For
  // 1960 it is day 3, a Monday: (3 - 2) mod 7 = 1 gives day 2, Sunday 3 January.
  return inFirstWeek - FloorModulo(inFirstWeek - kSunday, 7);
}

}  // namespace
}  // namespace zolt

using namespace zolt;

double qjzmdy(double month, double day, double year) {
  const auto date = ReadDate(year, month, day);
  return date ? *date : kMissing;
}

double qjfmtzjulymd(double year, double month, double day) {
  const auto date = ReadDate(year, month, day);
  return date ? JulianOf(*date) : kMissing;
}

double qjfmtzdatjul(double julian) {
  const auto date = ReadJulian(julian);
  return date ? DayBeforeYear(date->year) + date->day : kMissing;
}

std::int32_t qjfmtzymdjul(double* year, double* month, double* day, double julian) {
  *year = *month = *day = kMissing;
  const auto read = ReadJulian(julian);
  if (!read) return 0;
  // Day 0 is reported as day 0 of January, not as 31 December: 1960000 gives 1960, 1, 0.
  CalendarDate date{read->year, 1, 0};
  if (read->day > 0) date = CalendarDateOf(DayBeforeYear(read->year) + read->day);
  *year = date.year;
  *month = date.month;
  *day = date.day;
  return 0;
}

double qjfmtzjuldat(double date) {
  if (IsMissing(date)) return date;
  const auto day = ReadDay(date);
  return day ? JulianOf(*day) : kMissing;
}

double zwekday(double date) {
  const auto day = ReadDay(date);
  // Turns 7 for Sunday into 1 and 6 for Saturday into 7.
  return day ? WeekdayOf(*day) % 7 + 1 : kMissing;
}

std::int32_t qjziddtck(double date) {
  if (IsMissing(date)) return 1;
  return date < kFirstDay || date > kLastDay ? 2 : 0;
}

double qjziddmdy(std::int32_t month, std::int32_t day, std::int32_t year) { return qjzmdy(month, day, year); }

std::int32_t qjzidmdyd(double date, std::int32_t* month, std::int32_t* day, std::int32_t* year) {
  return qjzidmdydf(date, month, day, year, 0);
}

std::int64_t qjzidjymd(std::int32_t year, std::int32_t month, std::int32_t day) {
  return ToInteger(qjfmtzjulymd(year, month, day));
}

double qjziddjul(std::int64_t julian) { return qjfmtzdatjul(static_cast<double>(julian)); }

std::int32_t qjzidymdj(std::int32_t* year, std::int32_t* month, std::int32_t* day, std::int64_t julian) {
  double parts[3];
  qjfmtzymdjul(&parts[0], &parts[1], &parts[2], static_cast<double>(julian));
  *year = static_cast<std::int32_t>(ToInteger(parts[0]));
  *month = static_cast<std::int32_t>(ToInteger(parts[1]));
  *day = static_cast<std::int32_t>(ToInteger(parts[2]));
  return 0;
}

std::int64_t qjzidjdt(double date) { return ToInteger(qjfmtzjuldat(std::trunc(date))); }

std::int32_t qjzidywdd(const char* rule, double date, double* year, double* week, double* weekday) {
  *year = *week = *weekday = -1;
  const auto day = ReadDay(std::trunc(date));
  if (!day) return 0;
  const CalendarDate calendarDate = CalendarDateOf(*day);
  const std::int32_t fromMonday = WeekdayOf(*day);
  const auto weeksOf = [&](std::int32_t daysBefore) {
    const std::int64_t past = diff_actact({calendarDate.year, 1, 1}, calendarDate).days;
    return static_cast<double>(past - daysBefore + 7) / 7;
  };
  *year = calendarDate.year;
  *weekday = fromMonday;
  switch (*rule) {
    // The remainder is the number of days since Sunday, 0 for Sunday itself and 6 for Saturday.
    case 'U':
      *week = weeksOf(fromMonday % 7);
      *weekday = fromMonday % 7 + 1;
      break;
    case 'W': *week = weeksOf(fromMonday - 1); break;
    case 'V': {
      // The ISO year can differ from the calendar year: 1 January 1960 is in week 53 of 1959.
      const CalendarWeek isoWeek = WeekOf(*day);
      *year = isoWeek.year;
      *week = isoWeek.week;
      break;
    }
    // An unknown rule leaves the week at -1, but the year and the weekday are set.
    default: break;
  }
  return 0;
}

double qjziddywd(std::int32_t year, std::int32_t week, std::int32_t weekday) {
  const auto fullYear = ReadWeekYear(year);
  return fullYear ? ToDate(DayOfWeek(*fullYear, week, weekday)) : kMissing;
}

double qjziddywds(std::int32_t year, std::int32_t week, std::int32_t day) {
  const auto fullYear = ReadYear(year);
  if (!fullYear || week < 1 || week > 53 || day < 1 || day > 7) return kMissing;
  const std::int64_t date = FirstSunday(*fullYear) + 7 * (week - 1) + day - 1;
  // Refuses week 53 in years with 52 weeks. For 1960, week 53 would begin on day 2 + 364 = 366,
  // which is already the first Sunday of 1961.
  return date < FirstSunday(*fullYear + 1) ? ToDate(date) : kMissing;
}

std::int32_t qjzidmdydf(double date, std::int32_t* month, std::int32_t* day, std::int32_t* year,
                        std::int32_t calendar) {
  const auto whole = ReadDay(std::trunc(date));
  const RetailCalendar* const retail = FindRetailCalendar(calendar);
  // For an unknown calendar just the year is set, to that of the ISO week. Month and day aren't
  // written.
  if (!retail && calendar != 0) {
    *year = whole ? WeekOf(*whole).year : 0;
    return -2;
  }
  CalendarDate parts{};
  if (whole) parts = retail ? retail->DateOf(*whole) : CalendarDateOf(*whole);
  *year = parts.year;
  *month = parts.month;
  *day = parts.day;
  return 0;
}

double qjztimprt(double datetime) {
  if (!(datetime >= kFirstDay * kDayLength && datetime < (kLastDay + 1) * kDayLength)) return kMissing;
  // The remainder of a negative datetime would be negative. Shifting by the whole days since the
  // first day avoids this: -1 gives kDayLength - 1.
  return std::fmod(datetime > 0 ? datetime : datetime - kFirstDay * kDayLength, kDayLength);
}
