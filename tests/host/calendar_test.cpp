#include "host/api/calendar.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

TEST(Calendar, FollowsTheRulesForEveryDay) {
  CalendarDate expected{1582, 1, 1};
  CalendarWeek week{1581, 53, 5};
  for (std::int32_t day = kFirstDay; day <= kLastDay; ++day) {
    ASSERT_EQ(CalendarDateOf(day), expected) << day;
    ASSERT_EQ(DayOf(expected), day);
    ASSERT_EQ(CalendarWeekOf(day), week) << day;

    if (++expected.day > DaysInMonth(expected.year, expected.month)) {
      expected.day = 1;
      if (++expected.month > 12) {
        expected.month = 1;
        ++expected.year;
      }
    }
    if (++week.weekday > 7) {
      week.weekday = 1;
      ++week.week;
      // A week is the first one of a year if it contains 4 January.
      const std::int32_t fourth = DayOf({week.year + 1, 1, 4});
      if (fourth > day && fourth <= day + 7) week = {week.year + 1, 1, 1};
    }
  }
  EXPECT_EQ(expected, (CalendarDate{20001, 1, 1}));
}

TEST(Calendar, MatchesPublishedDates) {
  const struct {
    std::int32_t day;
    CalendarDate date;
    CalendarWeek week;
  } cases[] = {
      {0, {1960, 1, 1}, {1959, 53, 5}},     {23740, {2024, 12, 30}, {2025, 1, 1}},
      {14669, {2000, 2, 29}, {2000, 9, 2}}, {24272, {2026, 6, 15}, {2026, 25, 1}},
      {-1, {1959, 12, 31}, {1959, 53, 4}},
  };
  for (const auto& [day, date, week] : cases) {
    EXPECT_EQ(CalendarDateOf(day), date);
    EXPECT_EQ(CalendarWeekOf(day), week);
  }
  EXPECT_FALSE(IsLeapYear(4000));
}

}  // namespace
}  // namespace zolt
