#include "exports/dates.h"

#include <gtest/gtest.h>

#include <vector>

#include "host/api/calendar.h"
#include "host/api/kernel.h"
#include "host/api/missing.h"
#include "runtime/time/weeks.h"
#include "tests/runtime/value_matchers.h"

namespace zolt {
namespace {

constexpr double kMissingA = MissingOfRank(2);

TEST(Dates, ConvertDatesAndJulianDates) {
  EXPECT_VALUE(qjzmdy(1, 1, 1960), 0);
  EXPECT_VALUE(qjzmdy(2, 29, 2000), 14669);
  EXPECT_VALUE(qjzmdy(12, 31, 20000), 6589335);
  for (const double year : {1900, 4000}) EXPECT_VALUE(qjzmdy(2, 29, year), kMissing);
  EXPECT_VALUE(qjzmdy(1, 1, 1581), kMissing);
  EXPECT_VALUE(qjzmdy(1, kMissing, 1960), kMissing);

  EXPECT_VALUE(qjfmtzjulymd(1960, 3, 1), 1960061);
  EXPECT_VALUE(qjfmtzjulymd(1960, 2, 30), kMissing);
  EXPECT_VALUE(qjfmtzjulymd(2000, 2, 28.5), 2000059);
  EXPECT_VALUE(qjfmtzjulymd(1999, 2, 28.5), kMissing);

  EXPECT_VALUE(qjfmtzdatjul(1960061), 60);
  EXPECT_VALUE(qjfmtzdatjul(2000366), 14975);
  EXPECT_VALUE(qjfmtzdatjul(1960000), -1);
  for (const double none : {1999366, 1500001, 1582000, 20000366}) EXPECT_VALUE(qjfmtzdatjul(none), kMissing);

  EXPECT_VALUE(qjfmtzjuldat(0), 1960001);
  EXPECT_VALUE(qjfmtzjuldat(-0.5), 1959365);
  EXPECT_VALUE(qjfmtzjuldat(6589336), kMissing);
  EXPECT_VALUE(qjfmtzjuldat(kMissingA), kMissingA);

  double year, month, day;
  EXPECT_EQ(qjfmtzymdjul(&year, &month, &day, 2000060), 0);
  EXPECT_EQ(std::vector({year, month, day}), std::vector({2000.0, 2.0, 29.0}));
  EXPECT_EQ(qjfmtzymdjul(&year, &month, &day, 1960000), 0);
  EXPECT_EQ(std::vector({year, month, day}), std::vector({1960.0, 1.0, 0.0}));
  EXPECT_EQ(qjfmtzymdjul(&year, &month, &day, 1999366), 0);
  EXPECT_VALUE(month, kMissing);
}

TEST(Dates, TwoDigitYearsBeginWithTheCutoff) {
  EXPECT_VALUE(qjzmdy(1, 1, 25), 23742);
  EXPECT_VALUE(qjzmdy(1, 1, 26), -12418);
  EXPECT_VALUE(qjfmtzdatjul(60001), 0);

  const auto host = CreateHostHandle();
  Exported_QJHandle = host.get();
  EXPECT_TRUE(host->SetNamedValue(U"QJ_NAME_YEARCUTOFF", std::int64_t{1960}).Ok());
  EXPECT_VALUE(qjzmdy(1, 1, 60), 0);
  EXPECT_VALUE(qjzmdy(1, 1, 59), qjzmdy(1, 1, 2059));
  // With a cut-off outside the calendar there are no valid dates.
  for (const std::int64_t cutoff : {std::int64_t{1500}, INT64_MAX, INT64_MIN}) {
    EXPECT_TRUE(host->SetNamedValue(U"QJ_NAME_YEARCUTOFF", cutoff).Ok());
    EXPECT_VALUE(qjzmdy(1, 1, 60), kMissing);
  }
  Exported_QJHandle = nullptr;
}

TEST(Dates, ComputeWeekdaysAndWeeks) {
  EXPECT_VALUE(zwekday(0), 6);
  EXPECT_VALUE(zwekday(kFirstDay), 6);
  EXPECT_VALUE(zwekday(kFirstDay + 2), 1);
  EXPECT_VALUE(zwekday(kLastDay), 3);
  EXPECT_VALUE(zwekday(kLastDay + 1), kMissing);
  EXPECT_EQ(qjziddtck(kLastDay + 0.5), 2);
  EXPECT_EQ(qjziddtck(kFirstDay), 0);
  EXPECT_EQ(qjziddtck(kMissing), 1);

  const struct {
    char rule;
    double date, year, week, weekday;
  } cases[] = {
      {'V', 23740, 2025, 1, 1},        {'U', 23376, 2024, 6.0 / 7, 2}, {'U', 23011, 2023, 1, 1},
      {'W', 23376, 2024, 1, 1},        {'W', 23011, 2023, 1.0 / 7, 7}, {'?', 23011, 2023, -1, 7},
      {'V', kLastDay + 1, -1, -1, -1},
  };
  for (const auto& expected : cases) {
    double year, week, weekday;
    EXPECT_EQ(qjzidywdd(&expected.rule, expected.date, &year, &week, &weekday), 0);
    EXPECT_EQ(std::vector({year, week, weekday}),
              std::vector({expected.year, expected.week, expected.weekday}))
        << expected.rule << expected.date;
  }

  EXPECT_VALUE(qjziddywd(2025, 1, 1), 23740);
  EXPECT_VALUE(qjziddywd(2026, 25, 1), 24272);
  EXPECT_VALUE(qjziddywds(2020, 53, 1), 22276);
  EXPECT_VALUE(qjziddywds(2021, 53, 1), kMissing);
  EXPECT_VALUE(qjziddywds(2026, 25, 2), 24279);
  EXPECT_VALUE(qjziddywds(2026, 54, 1), kMissing);
  EXPECT_VALUE(qjziddywds(2026, 1, 8), kMissing);
}

TEST(Dates, RetailCalendarsGroupWeeks) {
  const struct {
    std::int32_t calendar, status;
    CalendarDate date;
  } cases[] = {
      {445, 0, {2026, 6, 22}}, {454, 0, {2026, 6, 15}}, {544, 0, {2026, 6, 15}},
      {0, 0, {2026, 6, 15}},   {7, -2, {2026, 0, 0}},
  };
  for (const auto& [calendar, status, expected] : cases) {
    CalendarDate date{};
    EXPECT_EQ(qjzidmdydf(24272, &date.month, &date.day, &date.year, calendar), status);
    EXPECT_EQ(date, expected) << calendar;
  }
}

TEST(Dates, TimeOfDayKeepsItsFraction) {
  EXPECT_VALUE(qjztimprt(-1), 86399);
  EXPECT_VALUE(qjztimprt(90061.5), 3661.5);
  EXPECT_VALUE(qjztimprt(569318630400), kMissing);
  EXPECT_VALUE(qjztimprt(kMissingA), kMissing);
}

TEST(Dates, ActualDaysAreWeightedByTheirYears) {
  const struct {
    CalendarDate from, to;
    std::int64_t days;
    double years;
  } cases[] = {
      {{2000, 1, 1}, {2001, 1, 1}, 366, 1.0},
      {{1999, 7, 1}, {2000, 7, 1}, 366, 184.0 / 365 + 182.0 / 366},
      {{1999, 12, 31}, {2000, 1, 1}, 1, 1.0 / 365},
      {{2000, 2, 28}, {2000, 3, 1}, 2, 2.0 / 366},
      {{2023, 1, 15}, {2024, 3, 10}, 420, 351.0 / 365 + 69.0 / 366},
      {{2023, 1, 15}, {2023, 1, 15}, 0, 0.0},
      {{4000, 1, 1}, {4000, 3, 1}, 60, 60.0 / 366},
  };
  for (const auto& expected : cases) {
    const DayCount count = diff_actact(expected.from, expected.to);
    EXPECT_EQ(count.days, expected.days);
    EXPECT_DOUBLE_EQ(count.years, expected.years);
  }
}

// The week as computed by the C library from the day of the year, independently of Calendar.
CalendarWeek WeekFromDayOfYear(std::int32_t day) {
  const auto leap = [](std::int32_t year) { return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0; };
  const CalendarDate date = CalendarDateOf(day);
  const std::int32_t weekday = WeekdayOf(day);
  const std::int32_t dayOfYear =
      day - DayBeforeYear(date.year) - 1 + (date.month > 2 && leap(date.year) && !IsLeapYear(date.year));
  const auto sinceFirstWeek = [&](std::int32_t from) { return from - (from - weekday % 7 + 382) % 7 + 3; };
  const auto week = [&](std::int32_t year, std::int32_t days) {
    return CalendarWeek{year, days / 7 + 1, weekday};
  };
  if (const auto days = sinceFirstWeek(dayOfYear); days < 0) {
    return week(date.year - 1, sinceFirstWeek(dayOfYear + 365 + leap(date.year - 1)));
  }
  const auto next = sinceFirstWeek(dayOfYear - 365 - leap(date.year));
  return next >= 0 ? week(date.year + 1, next) : week(date.year, sinceFirstWeek(dayOfYear));
}

TEST(Dates, ConvertEveryDayToItsDateAndWeekAndBack) {
  for (std::int32_t day = kFirstDay; day <= kLastDay; ++day) {
    std::int32_t year, month, dayOfMonth;
    qjzidmdyd(day, &month, &dayOfMonth, &year);
    ASSERT_EQ(qjziddmdy(month, dayOfMonth, year), day);
    ASSERT_EQ(qjziddjul(qjzidjdt(day)), day);

    const CalendarWeek week = WeekOf(day);
    ASSERT_EQ(week, WeekFromDayOfYear(day)) << day;
    ASSERT_EQ(qjziddywd(week.year, week.week, week.weekday), day);
    if (week.weekday != 1) continue;
    for (const std::int32_t pattern : {445, 454, 544}) {
      const RetailCalendar& retail = *FindRetailCalendar(pattern);
      const CalendarDate date = retail.DateOf(day);
      const auto first = static_cast<std::int32_t>(retail.FirstDayOf(date.year, date.month));
      ASSERT_LE(first, day);
      if (first < kFirstDay) continue;
      ASSERT_EQ(retail.DateOf(first).month, date.month);
      ASSERT_NE(retail.DateOf(first - 1).month, date.month);
    }
  }
}

}  // namespace
}  // namespace zolt
