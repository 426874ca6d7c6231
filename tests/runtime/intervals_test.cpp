#include "exports/intervals.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/api/calendar.h"
#include "runtime/time/interval_formats.h"
#include "tests/runtime/value_matchers.h"

namespace zolt {
namespace {

std::int32_t Parse(std::string_view name, QJIntervalDesc& interval) {
  const Text text = FromAscii(name);
  return qjzintstr(text.data(), static_cast<std::int32_t>(text.size()), &interval);
}

QJIntervalDesc Interval(std::string_view name) {
  QJIntervalDesc interval{};
  EXPECT_EQ(Parse(name, interval), kIntervalParsed) << name;
  return interval;
}

double Day(std::int32_t year, std::int32_t month, std::int32_t day) { return DayOf({year, month, day}); }

double Seconds(double day, double hour) { return day * 86400 + hour * 3600; }

std::string NameOf(const QJIntervalDesc& interval) {
  const TextView name = interval.Name();
  return {name.begin(), name.end()};
}

TEST(IntervalNames, DefineKindCodeMultiplierAndShift) {
  const struct {
    const char* name;
    int kind, code, multiplier, shiftIndex;
  } cases[] = {
      {"month", 'd', 45, 1, 0},
      {"Month", 'd', 45, 1, 0},
      {"MONTHLY", 'd', 45, 1, 0},
      {"MON", 'd', 45, 1, 0},
      {"DTMONTH2.2", 's', 45, 2, 1},
      {"YEAR.7", 'd', 60, 1, 6},
      {"QTR4.12", 'd', 50, 4, 11},
      {"HOUR", 's', 20, 1, 0},
      {"DTDAY", 's', 25, 1, 0},
      {"THOUR", 's', 20, 1, 0},
      {"TENDAY", 'd', 35, 1, 0},
      {"DTTENDAY", 's', 35, 1, 0},
      {"R445YR", 'd', 61, 1, 0},
      {"r454qtr", 'd', 52, 1, 0},
      {"DTR544MON2", 's', 48, 2, 0},
      {"R544QTR454.445", 'd', 53, 454, 444},
      {"WEEKDAY17W2.2", 'd', 27, 2, 1},
      {"SEMIANN", 'd', 55, 1, 0},
      {"YEARV.52", 'd', 64, 1, 51},
      {"3", 'o', 1, 3, 0},
      {"3.", 'o', 1, 3, 0},
      {".", 'o', 1, 1, 0},
      {"OBS3.2", 'o', 1, 3, 1},
      {"DTOBS", 's', 1, 1, 0},
      {"NONE", 'u', 0, 1, 0},
      {"DAY2147483647", 'd', 25, 2147483647, 0},
      {"DAY0000000000003.", 'd', 25, 3, 0},
  };
  for (const auto& expected : cases) {
    const QJIntervalDesc interval = Interval(expected.name);
    EXPECT_EQ(std::vector<int>({interval.kind, interval.code, interval.multiplier, interval.shiftIndex}),
              std::vector<int>({expected.kind, expected.code, expected.multiplier, expected.shiftIndex}))
        << expected.name;
    EXPECT_EQ(NameOf(interval), expected.name);
  }
}

TEST(IntervalNames, WeekendsAreListedBeforeTheW) {
  const struct {
    const char* name;
    int workdays;
    std::array<std::uint8_t, 7> weekend;
  } cases[] = {
      {"WEEKDAY", 5, {1, 0, 0, 0, 0, 0, 1}},    {"WEEKDAY17W", 5, {1, 0, 0, 0, 0, 0, 1}},
      {"weekday67w", 5, {0, 0, 0, 0, 0, 1, 1}}, {"WEEKDAY123456W", 1, {1, 1, 1, 1, 1, 1, 0}},
      {"WEEKDAY11W", 6, {1, 0, 0, 0, 0, 0, 0}},
  };
  for (const auto& [name, workdays, weekend] : cases) {
    const QJIntervalDesc interval = Interval(name);
    EXPECT_EQ(interval.workdayCount, workdays) << name;
    EXPECT_EQ(interval.weekendDays, weekend) << name;
  }
}

TEST(IntervalNames, InvalidOnesReturnAStatusAndChangeNothing) {
  const struct {
    const char* name;
    std::int32_t status;
  } cases[] = {
      {"MONTH.2", 2},
      {"YEAR.13", 2},
      {"WEEK.8", 2},
      {"YEARV.53", 2},
      {"R445X", 103},
      {"WEEKDAY0W", 102},
      {"WEEKDAY8W", 102},
      {"WEEKDAYW", 103},
      {"MONTH2W", 102},
      {"WEEKDAY1234567W", 102},
      {"MONTH2.1.1", 102},
      {"MONTH0", 1},
      {"NONE2", 103},
      {"NONE.", 103},
      {"3.1", 2},
      {"0", 1},
      {"3W", 102},
      {"", 101},
      {"MONTH.0", 2},
      {"MONTH2147483648", 1},
      {"MONTH99999999999999", 1},
      {"MON_TH", 103},
      {"DT", 103},
      {"T", 103},
      {"FORTNIGHT", 103},
      {"ABCDEFGHIJKLMNOPQRSTUV", 101},
      {"X.2Y", 102},
      {"445YR", 103},
      {"MONTH 2", 103},
  };
  for (const auto& [name, status] : cases) {
    QJIntervalDesc interval = Interval("QTR3.2");
    EXPECT_EQ(Parse(name, interval), status) << name;
    EXPECT_EQ(NameOf(interval), "QTR3.2");
  }
  QJIntervalDesc interval{};
  EXPECT_EQ(qjzintstr(nullptr, 3, &interval), 1001);
  EXPECT_EQ(qjzintstr(U"DAY", 3, nullptr), 1001);
  EXPECT_EQ(qjzintstr(U"MONTH\u0663", -1, &interval), 102);
  EXPECT_EQ(qjzintstr(U"MONTH3", -1, &interval), 0);
}

TEST(IntervalNames, ShiftIntervalsMatchTheirNames) {
  const struct {
    const char* name;
    const char* shift;
  } cases[] = {
      {"QTR3.2", "MONTH"},
      {"DTWEEK", "DTDAY"},
      {"HOUR", "DTHOUR"},
      {"YEARV", "WEEKV"},
      {"DTOBS", "OBS"},
      {"NONE", "NONE"},
      {"WEEKDAY67W2", "WEEKDAY67W"},
      {"R454YR", "R454MON"},
      {"DTWEEKDAY17W3.2", "DTWEEKDAY"},
  };
  for (const auto& [name, expected] : cases) {
    const QJIntervalDesc interval = Interval(name), parsed = Interval(expected);
    QJIntervalDesc shift;
    EXPECT_EQ(qjzintshft(&interval, &shift), 0);
    EXPECT_EQ(NameOf(shift), expected);
    EXPECT_EQ(shift.kind, parsed.kind) << name;
    EXPECT_EQ(shift.code, parsed.code) << name;
    EXPECT_EQ(shift.multiplier, 1);
    EXPECT_EQ(shift.weekendDays, parsed.weekendDays) << name;
  }
  QJIntervalDesc interval{}, shift;
  interval.code = 26;
  EXPECT_EQ(qjzintshft(&interval, &shift), 2);
  EXPECT_EQ(qjzintic(30, &interval), 0);
  EXPECT_EQ(NameOf(interval), "WEEK");
  for (const int none : {-1, 26, 61, 65, 300}) EXPECT_EQ(qjzintic(none, &interval), 1) << none;
}

TEST(Intervals, CountTheBeginningsBetweenTwoValues) {
  const struct {
    const char* name;
    double from, to, count;
  } cases[] = {
      {"MONTH", Day(1960, 1, 31), Day(1960, 2, 1), 1},
      {"MONTH", Day(1960, 1, 15), Day(1959, 11, 30), -2},
      {"YEAR", Day(1999, 12, 31), Day(2000, 1, 1), 1},
      {"YEAR.7", Day(1960, 6, 30), Day(1960, 7, 1), 1},
      {"YEAR.7", Day(1960, 1, 1), Day(1960, 6, 30), 0},
      {"QTR", Day(1960, 3, 31), Day(1960, 4, 1), 1},
      {"WEEK", 1, 2, 1},
      {"WEEK.2", 1, 2, 0},
      {"WEEK.2", 2, 3, 1},
      {"WEEKV", 2, 3, 1},
      {"WEEK2", Day(1959, 12, 27), Day(1960, 1, 9), 0},
      {"WEEK2", Day(1960, 1, 9), Day(1960, 1, 10), 1},
      {"WEEKDAY", 0, 3, 1},
      {"WEEKDAY", 1, 2, 0},
      {"WEEKDAY", -1, 0, 1},
      {"DAY3", 0, 2, 0},
      {"DAY3", 2, 3, 1},
      {"DAY3.2", 0, 1, 1},
      {"TENDAY", Day(1960, 1, 10), Day(1960, 1, 11), 1},
      {"TENDAY", Day(1960, 1, 20), Day(1960, 1, 21), 1},
      {"TENDAY", Day(1960, 1, 21), Day(1960, 1, 31), 0},
      {"SEMIMONTH", Day(1960, 1, 15), Day(1960, 1, 16), 1},
      {"HOUR", 3599, 3600, 1},
      {"HOUR3.2", 3599, 3600, 1},
      {"HOUR3.2", 3600, 4 * 3600 - 1, 0},
      {"HOUR3.2", 3600, 7 * 3600, 2},
      {"DTDAY", 86399, 86400, 1},
      {"OBS3", 1, 10, 3},
      {"NONE", 2.5, 7.9, 5},
      {"YEARV", Day(2015, 12, 28), Day(2015, 12, 31), 0},
      {"YEARV", Day(2015, 12, 31), Day(2016, 1, 4), 1},
      {"DAY", kFirstDay, kLastDay, kLastDay - kFirstDay},
      {"DAY", 0, kFirstDay - 1, kMissing},
      {"MONTH", kLastDay + 1, 0, kMissing},
      {"MONTH", kMissing, 0, kMissing},
      {"MONTH", kAfterIntervals, 0, kMissing},
      {"NONE", 0, 1e153, kMissing},
      {"SECOND2147483647", -1, 0, 1},
      {"YEAR2147483647", -1, 0, 1},
  };
  for (const auto& [name, from, to, count] : cases) {
    const QJIntervalDesc interval = Interval(name);
    SCOPED_TRACE(name);
    EXPECT_VALUE(qjzintck2(from, to, &interval), count);
  }
}

TEST(Intervals, CountOnlyValuesOfTheirKind) {
  QJIntervalDesc hour = Interval("HOUR"), month = Interval("MONTH"), observation = Interval("DTOBS");
  hour.kind = 'd';
  EXPECT_VALUE(qjzintck2(0, 1, &hour), 24);
  EXPECT_VALUE(qjzintnx2(0, 1, &hour), kMissing);
  month.kind = 'o';
  EXPECT_VALUE(qjzintck2(0, 40, &month), kMissing);
  EXPECT_VALUE(qjzintck2(0, 1, &observation), kMissing);
}

TEST(Intervals, StepToABeginningMiddleEndOrTheSamePosition) {
  const struct {
    const char* name;
    double start, n;
    char32_t alignment;
    double result;
  } cases[] = {
      {"MONTH", Day(1960, 1, 31), 1, 'B', Day(1960, 2, 1)},
      {"MONTH", Day(1960, 1, 31), 1, 'E', Day(1960, 2, 29)},
      {"MONTH", Day(1960, 1, 31), 1, 'M', Day(1960, 2, 15)},
      {"MONTH", Day(1960, 1, 31), 1, 'S', Day(1960, 2, 29)},
      {"MONTH", Day(1960, 3, 31), -1, 'S', Day(1960, 2, 29)},
      {"YEAR", Day(1960, 2, 29), 1, 'S', Day(1961, 2, 28)},
      {"YEAR", Day(1960, 2, 29), 1, 'M', Day(1961, 7, 2)},
      {"YEAR", Day(1960, 5, 17), 2, 'B', Day(1962, 1, 1)},
      {"YEAR.7", Day(1960, 5, 17), 0, 'B', Day(1959, 7, 1)},
      {"YEAR", 0, -1, 'B', Day(1959, 1, 1)},
      {"QTR", Day(1960, 5, 17), 0, 'E', Day(1960, 6, 30)},
      {"QTR", Day(1960, 5, 31), 1, 'S', Day(1960, 8, 31)},
      {"QTR2", Day(1960, 5, 17), 1, 'B', Day(1960, 7, 1)},
      {"SEMIYEAR", 0, -1, 'B', Day(1959, 7, 1)},
      {"WEEK", Day(1960, 1, 6), 1, 'B', Day(1960, 1, 10)},
      {"WEEK", Day(1960, 1, 6), 1, 'S', Day(1960, 1, 13)},
      {"WEEK", Day(1960, 1, 6), 0, 'E', Day(1960, 1, 9)},
      {"WEEK.2", Day(1960, 1, 6), 0, 'B', Day(1960, 1, 4)},
      {"WEEKV", Day(1960, 1, 6), 0, 'B', Day(1960, 1, 4)},
      {"WEEKDAY", 0, 1, 'B', 3},
      {"WEEKDAY", 1, 0, 'B', 0},
      {"WEEKDAY", 1, 1, 'B', 3},
      {"WEEKDAY", 0, -1, 'B', -1},
      {"WEEKDAY", 3, 5, 'B', 10},
      {"WEEKDAY", Day(1960, 1, 6), 1, 'S', Day(1960, 1, 7)},
      {"WEEKDAY", Day(1960, 1, 8), 1, 'S', Day(1960, 1, 11)},
      {"WEEKDAY3", 5, 0, 'B', 5},
      {"WEEKDAY3", 4, 0, 'B', 0},
      {"WEEKDAY3", 4, 1, 'B', 5},
      {"WEEKDAY67W", 0, 0, 'B', -1},
      {"WEEKDAY67W", 0, 1, 'B', 2},
      {"WEEKDAY123456W", 5, 1, 'B', 8},
      {"DAY3", 4, 1, 'B', 6},
      {"TENDAY", Day(1960, 1, 15), 1, 'B', Day(1960, 1, 21)},
      {"SEMIMONTH", Day(1960, 1, 20), 1, 'B', Day(1960, 2, 1)},
      {"R445MON", 24272, 1, 'B', 24286},
      {"R445YR", 24272, 0, 'B', 24104},
      {"YEARV", Day(2015, 12, 31), 1, 'B', Day(2016, 1, 4)},
      {"YEARV", Day(2015, 12, 31), 0, 'B', Day(2014, 12, 29)},
      {"YEARV.27", Day(2016, 3, 9), 0, 'B', Day(2015, 6, 29)},
      {"HOUR", 3700, 1, 'B', 7200},
      {"HOUR", 3700, 1, 'E', 10799},
      {"HOUR", 3700, 1, 'M', 8999},
      {"HOUR", 3700, 1, 'S', 7300},
      {"DTMONTH", Seconds(30, 10), 1, 'S', Seconds(Day(1960, 2, 29), 10)},
      {"DTWEEKDAY", Seconds(1, 10), 1, 'B', Seconds(3, 0)},
      {"DTDAY", 100000, 0, 'E', 172799},
      {"OBS3", 10, 1, 'B', 12},
      {"OBS3.2", 10, 1, 'B', 13},
      {"NONE", 2.4, 3.9, 'B', 5},
      {"DTNONE", 2.25, 3.9, 'S', 5.25},
      {"DAY", 0, 2.9999999999999, 'B', 3},
      {"DAY", 2.9999999999999, 0, 'B', 3},
      // Results outside the calendar are missing.
      {"DAY", kLastDay, 1, 'B', kMissing},
      {"DAY", 0, kMissing, 'B', kMissing},
      {"MONTH", kMissing, 0, 'B', kMissing},
      {"MONTH", 0, 0x1p50, 'B', kMissing},
      {"MONTH", 0, -0x1p53, 'S', kMissing},
      {"YEAR2147483647.9", 0, 0x1p53, 'B', kMissing},
      {"NONE", 0, 0x1p54, 'B', kMissing},
      {"MONTH", kLastDay, 0, 'E', kMissing},
      {"MONTH", kLastDay, 0, 'S', kLastDay},
      {"WEEKV", kFirstDay, 0, 'B', kMissing},
      {"R445MON", kLastDay - 8, 1, 'S', kMissing},
      {"R454MON", kLastDay - 30, 1, 'S', kLastDay - 2},
  };
  for (const auto& [name, start, n, alignment, result] : cases) {
    const QJIntervalDesc interval = Interval(name);
    SCOPED_TRACE(testing::Message() << name << " from " << start << " by " << n << " " << char(alignment));
    EXPECT_VALUE(qjzintnx3(start, n, &interval, &alignment, nullptr), result);
    if (alignment == 'B') EXPECT_VALUE(qjzintnx2(start, n, &interval), result);
    QJIntervalDesc shift{};
    for (int call = 0; call < 2; ++call) {
      EXPECT_VALUE(qjzintnx3(start, n, &interval, &alignment, &shift), result);
    }
  }
}

TEST(Intervals, PositionsAreCountedInAnyUnitOfTheSameKind) {
  const QJIntervalDesc year = Interval("YEAR");
  QJIntervalDesc own{}, day = Interval("DAY"), second = Interval("DTDAY");
  EXPECT_VALUE(qjzintnx3(Day(1960, 3, 1), 1, &year, U"S", &own), Day(1961, 3, 1));
  EXPECT_EQ(NameOf(own), "MONTH");
  EXPECT_VALUE(qjzintnx3(Day(1960, 3, 1), 1, &year, U"S", &day), Day(1961, 3, 2));
  EXPECT_VALUE(qjzintnx3(Day(1960, 3, 1), 1, &year, U"S", &second), kMissing);
}

// For every interval, the count must change at its beginning, its end must precede the next one, and its
// bounds must match.
TEST(Intervals, CountsStepsAndBoundsAgree) {
  for (const char* name :
       {"DAY",           "DAY7.3",     "WEEKDAY",  "WEEKDAY3.2", "WEEKDAY67W", "WEEKDAY6W2",
        "WEEKDAY23456W", "WEEK",       "WEEK2.9",  "WEEKV",      "TENDAY",     "TENDAY5.2",
        "SEMIMONTH",     "SEMIMONTH3", "MONTH",    "MONTH5.3",   "R445MON",    "R454MON2",
        "R544MON",       "QTR",        "QTR.2",    "R445QTR",    "SEMIYEAR",   "YEAR",
        "YEAR3.20",      "R454YR",     "R544YR.4", "YEARV",      "YEARV2.60"}) {
    SCOPED_TRACE(name);
    const QJIntervalDesc interval = Interval(name);
    const QJIntervalDesc ofDatetimes = Interval(std::string("DT") + name);
    IntervalBounds bounds;
    for (const std::int32_t around : {-500, 14669, static_cast<std::int32_t>(Day(8000, 1, 1))}) {
      double begin = qjzintnx2(around, 0, &interval);
      for (std::int32_t day = around; day < around + 1200; ++day) {
        const double count = qjzintck2(day - 1, day, &interval);
        if (count != 0) begin = day;
        ASSERT_TRUE(day == around || count == 0 || count == 1);
        ASSERT_EQ(qjzintnx2(day, 0, &interval), begin) << day;
        ASSERT_EQ(qjzintnx2(begin - 1, 1, &interval), begin) << day;
        ASSERT_EQ(qjzintnx3(begin - 1, 0, &interval, U"E", nullptr), begin - 1) << day;
        ASSERT_EQ(qjzintnx3(day, 0, &interval, U"S", nullptr), day);
        ASSERT_EQ(qjzintnx3(day * 86400.0 + 5.5, 0, &ofDatetimes, U"S", nullptr), day * 86400.0 + 5.5);

        if (!bounds.Hold(day)) bounds = BoundsOf(day, interval);
        ASSERT_EQ(bounds.first, begin);
        ASSERT_EQ(bounds.last, qjzintnx3(day, 0, &interval, U"E", nullptr));
      }
    }
  }
}

TEST(Intervals, HaveFormats) {
  const auto ofValue = [](const char* name, double value) {
    const QJIntervalDesc interval = Interval(name);
    return FormatOfValue(&interval, value);
  };
  const auto ofLength = [](const char* name) {
    const QJIntervalDesc interval = Interval(name);
    return FormatOfLength(&interval);
  };
  const auto ofSpan = [](const char* name, double first, double second) {
    const QJIntervalDesc interval = Interval(name);
    return FormatOfSpan(&interval, first, second);
  };
  const struct {
    const char* name;
    IntervalFormat format;
  } cases[] = {
      {"OBS", {U"F", 6, 4}},
      {"MONTH", {U"MONYY", 7, 5}},
      {"DTMONTH", {U"DTMONYY", 7, 5}},
      {"QTR", {U"YYQC", 6, 4}},
      {"QTR.2", {U"MONYY", 7, 5}},
      {"YEAR", {U"YEAR", 4, 2}},
      {"YEAR.7", {U"MONYY", 7, 5}},
      {"WEEK", {U"WEEKDATX", 17, 15}},
      {"R445YR", {U"WEEKV", 9, 7}},
      {"YEARV", {U"WEEKV", 9, 7}},
      {"HOUR", {U"DATETIME", 10, 10}},
      {"HOUR2.2", {U"DATETIME", 13, 13}},
      {"DAY", {U"DATE", 9, 7}},
      {"MINUTE", {U"DATETIME", 13, 13}},
      {"SECOND", {U"DATETIME", 16, 16}},
      {"DTOBS", {U"DATETIME", 16, 16}},
      {"NONE", {U"D", 9, 7}},
      {"DTWEEK", {U"DTWKDATX", 17, 15}},
  };
  for (const auto& [name, format] : cases) {
    const QJIntervalDesc interval = Interval(name);
    EXPECT_EQ(FormatOf(&interval), format) << name;
  }
  EXPECT_EQ(FormatOf(nullptr), (IntervalFormat{U"D", 9, 7}));
  EXPECT_EQ(ofValue("HOUR", 3600), (IntervalFormat{U"TIME", 10, 8}));
  EXPECT_EQ(ofValue("HOUR", 90000), (IntervalFormat{U"DATETIME", 10, 10}));
  EXPECT_EQ(ofLength("MINUTE30"), (IntervalFormat{U"HHMM", 7, 5}));
  EXPECT_EQ(ofLength("SECOND10"), (IntervalFormat{U"MMSS", 6, 5}));
  EXPECT_EQ(ofLength("DTHOUR"), (IntervalFormat{U"DATETIME", 10, 10}));
  EXPECT_EQ(ofLength("HOUR24"), (IntervalFormat{U"DATETIME", 10, 10}));
  EXPECT_EQ(ofSpan("HOUR", 0, 36000), (IntervalFormat{U"HHMM", 4, 1}));
  EXPECT_EQ(ofSpan("SECOND", 0, 30), (IntervalFormat{U"MMSS", 5, 5}));
  EXPECT_EQ(ofSpan("SECOND", 0, 1e9), (IntervalFormat{U"TIME", 11, 11}));
  EXPECT_EQ(ofSpan("SECOND", 0, 1e150), (IntervalFormat{U"TIME", 20, 20}));
}

}  // namespace
}  // namespace zolt
