#include "client/aggregates.h"

#include <gmock/gmock.h>

#include <chrono>
#include <cmath>
#include <map>
#include <numeric>
#include <random>

#include "client/changes.h"
#include "client/derived.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/calendar.h"
#include "tests/memory_peak.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

class AggregateTest : public ServiceTest {
 protected:
  // Returns the rows of a result as "interval value ...", without the columns "Table" and "Column".
  static std::vector<std::string> Lines(const QJTable& table) {
    std::vector<std::string> lines(table.Rows());
    for (const QJTabColumn& column : table.Columns().subspan(1)) {
      if (column.Name() == U"Column") continue;
      for (std::size_t row = 0; row < lines.size(); ++row) {
        if (!lines[row].empty()) lines[row] += ' ';
        lines[row] += column.IsNumeric() ? NumberToText(column.Numbers()[row], 8)
                                         : std::string(TrimBlanks(column.TextAt(row)));
      }
    }
    return lines;
  }
  std::vector<std::string> Ask(const AggregateRequest& query, const std::vector<Text>& by = {}) {
    Selection rows{.table = "T", .where = where};
    rows.by.columns = by;
    rows.by.flags = ofRows;
    std::vector<std::string> lines;
    for (const QJTable& table : AskAggregates(address, rows, query)) {
      for (std::string& line : Lines(table)) lines.push_back(std::move(line));
    }
    return lines;
  }
  Text where;
  std::uint32_t ofRows = 0;  // flags of aggregates by row
};
INSTANTIATE_TEST_SUITE_P(Processes, AggregateTest, kProcesses);

// Standard deviations must not lose precision for large values.
TEST_P(AggregateTest, ComputesStandardDeviationsFarFromZero) {
  const struct { double begin, unit; } kColumns[] = {{1e14, 1}, {-1e14, 0.25}, {0, 1e299}, {0, -1e-30}};
  int next = 0;
  for (const auto& [begin, unit] : kColumns) {
    std::vector<double> far;
    for (const double value : {9, 4, 12, 4, 2, 7, 5}) far.push_back(begin + unit * value);
    const std::string name = "T" + std::to_string(next++);
    AddTable(name, {{U"x", far}});
    const AggregateRequest query{
        .items = {{U"x", aggregator::skewness}, {U"x", aggregator::kurtosis}, {U"x", aggregator::max}}};
    const std::vector<QJTable> tables = AskAggregates(address, {name}, query);
    const auto columns = tables.at(0).Columns();
    EXPECT_NEAR(columns[2].Numbers()[0], unit > 0 ? 0.762450815 : -0.762450815, 1e-9) << begin << ' ' << unit;
    EXPECT_NEAR(columns[3].Numbers()[0], -0.104617586, 1e-9) << begin << ' ' << unit;
    EXPECT_EQ(columns[4].Numbers()[0], std::ranges::max(far));
  }
}

TEST_P(AggregateTest, AggregatesOneGroup) {
  AddTable("T", {{U"x", {9, 4, 12, 4, 2, 7, 5}}});
  namespace a = aggregator;
  AggregateRequest query;
  for (const std::uint32_t each : {a::mean, a::css, a::var, a::stdErr, a::cv, a::t, a::prT, a::skewness,
                                   a::kurtosis, a::q1, a::q2, a::q3, a::mode, a::nDistinct}) {
    query.items.push_back({U"x", each});
  }
  query.items.push_back({.column = U"x", .aggregator = a::above, .threshold = 4.5});
  const std::vector<QJTable> tables = AskAggregates(address, {"T"}, query);
  ASSERT_EQ(tables.size(), 1u);
  ASSERT_EQ(tables[0].Rows(), 1u);
  const std::pair<TextView, double> expected[] = {{U"MEAN", 6.142857143},
                                                  {U"STDERR", 1.298874447},
                                                  {U"CV", 55.943003264},
                                                  {U"VAR", 11.809523810},
                                                  {U"CSS", 70.857142857},
                                                  {U"TSTAT", 4.729369459},
                                                  {U"PROBT", 0.003226626},
                                                  {U"SKEWNESS", 0.762450815},
                                                  {U"KURTOSIS", -0.104617586},
                                                  {U"Q1", 4},
                                                  {U"Q2", 5},
                                                  {U"Q3", 9},
                                                  {U"MODE", 4},
                                                  {U"NDISTINCT", 6},
                                                  {U"PGT", 57.142857143}};
  const auto columns = tables[0].Columns().subspan(2);
  ASSERT_EQ(columns.size(), std::size(expected));
  for (std::size_t i = 0; i < columns.size(); ++i) {
    EXPECT_EQ(columns[i].Name(), expected[i].first);
    EXPECT_NEAR(columns[i].Numbers()[0], expected[i].second, 1e-9);
  }
}

// Labels show six significant digits.
TEST_P(AggregateTest, LabelsItsColumns) {
  AddTable("T", {{U"x", {1, 2, 3}}});
  AggregateRequest query;
  for (int i = 0; i < 2; ++i) query.items.push_back({.column = U"x", .aggregator = aggregator::mean});
  query.items.push_back({.column = U"x", .aggregator = aggregator::above, .threshold = 1234567});
  query.items.push_back(
      {.column = U"x", .aggregator = aggregator::inRange, .lowest = 1, .highest = 2.33333333});
  query.items.push_back(
      {.column = U"x", .aggregator = aggregator::percentile, .percentiles = {10, 66.66666667}});
  std::vector<std::string> labels;
  for (const QJTable& table : AskAggregates(address, {"T"}, query)) {
    for (const QJTabColumn& column : table.Columns().subspan(2)) labels.push_back(ToUtf8(column.Label()));
  }
  EXPECT_THAT(labels, ElementsAre("Mean", "Mean_1", "%>1.23457e+06", "% in [1 2.33333]", "Percentile_0 10",
                                  "Percentile_0 66.6667"));
}

TEST_P(AggregateTest, ReturnsEveryMonthForEachGroup) {
  // January, March and April 1960.
  AddTable("T", {{U"day", {0, 30, 61, 100, 5}}, {U"g", {1, 1, 1, 1, 2}}, {U"x", {1, 2, 4, 8, 16}}});
  AggregateRequest query{.items = {{U"x"}, {U"x", aggregator::n}}};
  query.Every(U"day", U"MONTH");
  EXPECT_THAT(Ask(query), ElementsAre("0 3 19", "31 0 .", "60 1 4", "91 1 8"));
  EXPECT_THAT(Ask(query, {U"g"}), ElementsAre("1 0 2 3", "1 31 0 .", "1 60 1 4", "1 91 1 8", "2 0 1 16",
                                              "2 31 0 .", "2 60 0 .", "2 91 0 ."));
  query.steps.aggregateFlags = AggregateParms::kNoFilling;
  EXPECT_THAT(Ask(query, {U"g"}), ElementsAre("1 0 2 3", "1 60 1 4", "1 91 1 8", "2 0 1 16"));
}

TEST_P(AggregateTest, ReplacesMissingResults) {
  AddTable("T", {{U"day", {0, 61}}, {U"x", {1, kMissing}}, {U"who", {}, {"me", ""}}});
  AggregateRequest query{
      .items = {{.column = U"x", .missingNumber = -1},
                {.column = U"x", .aggregator = aggregator::mean},
                {.column = U"who", .aggregator = aggregator::max, .missingText = U"nobody"}}};
  query.Every(U"day", U"MONTH");
  EXPECT_THAT(Ask(query), ElementsAre("0 1 1", "31 -1 .", "60 -1 .", "0 me", "31 nobody", "60 nobody"));
  const std::string made = AskAggregateTable(address, {"T"}, query);
  const QJTable rows =
      AskRows(address, {.rows = {made}, .columns = {U"_x_Sum_", U"_who_Max_"}, .order = {{U"day"}}});
  EXPECT_THAT(RowLines(rows), ElementsAre("1 me", "-1 nobody", "-1 nobody"));
  query.steps = query.WithoutSteps();
  query.items.resize(1);
  Selection none{"T", U"x > 1"};
  EXPECT_THAT(Lines(AskAggregates(address, none, query).at(0)), ElementsAre("-1"));
}

TEST_P(AggregateTest, MergesMonthsInWindows) {
  AddTable("T", {{U"day", {3, 40, 95}}, {U"x", {10, 20, 40}}});
  AggregateRequest query{.items = {{U"x"}}};
  query.Every(U"day", U"MONTH", U"QUARTER");
  EXPECT_THAT(Ask(query), ElementsAre("0 .", "31 .", "60 30", "91 60"));
  query.steps.aggregateFlags = AggregateParms::kWindowToDate;
  EXPECT_THAT(Ask(query), ElementsAre("0 10", "31 30", "60 30", "91 40"));
}

// Our own client requests running totals without a window, since no window would be long enough.
TEST_P(AggregateTest, ComputesRunningTotalsWithoutAWindow) {
  const double lastDay = 2'936'547;  // 9999-12-31
  AddTable("T", {{U"day", {-3000, 40, lastDay}},
                 {U"second", {0x1p30 - 2, 0x1p30 + 1, 0x1p30 + 2}},
                 {U"x", {10, 20, 5}}});
  AggregateRequest query{.items = {{U"x"}}};
  query.steps.aggregateFlags = AggregateParms::kWindowToDate;
  for (const TextView interval : {U"YEAR", U"YEAR5", U"YEAR25", U"YEAR100", U"QTR"}) {
    const std::vector<QJTable> tables = AskAggregates(address, {"T"}, query.Every(U"day", Text(interval)));
    const std::span<const double> totals = tables.at(0).Columns().back().Numbers();
    EXPECT_TRUE(std::ranges::is_sorted(totals)) << ToUtf8(interval);
    EXPECT_EQ(totals.back(), 35) << ToUtf8(interval);
  }
  query.Every(U"second", {}).steps.binStart = 0;
  query.steps.binEnd = 1;
  EXPECT_THAT(Ask(query), ElementsAre("1073741822 10", "1073741823 10", "1073741824 10", "1073741825 35"));
}

TEST_P(AggregateTest, OmitsIncompleteWindows) {
  AddTable("T", {{U"day", {3, 40, 95}}, {U"x", {10, 20, 40}}});
  AggregateRequest query{.items = {{U"x", aggregator::n}}};
  query.Every(U"day", U"MONTH", U"QUARTER");
  EXPECT_THAT(Ask(query), ElementsAre("0 .", "31 .", "60 2", "91 2"));
  const Relay others = ForOtherClients(address);
  EXPECT_EQ(AskAggregates(others.address, {"T"}, query).at(0).Columns().back().Numbers()[0], 0);
}

TEST_P(AggregateTest, UsesTheRequestedColumnNames) {
  AddTable("T", {{U"g", {1, 1, 2}}, {U"x", {10, 20, 40}}, {U"y", {1, 2, 3}}});
  const AggregateRequest query{
      .items = {{U"x", aggregator::max}, {U"y"}, {U"x", aggregator::percentile, {50}}, {U"x"}},
      .names = {U"x_max", U"y_sum", U"x_p50", U"x_sum"}};
  const std::string made = AskAggregateTable(address, {.table = "T", .by = {.columns = {U"g"}}}, query);
  const QJTable rows = AskRows(address, {.rows = {made}, .order = {{U"g"}}});
  std::vector<Text> names;
  for (const QJTabColumn& column : rows.Columns()) names.push_back(column.Name());
  EXPECT_THAT(names, ElementsAre(U"g", U"g_f", U"x_max", U"y_sum", U"x_p50", U"x_sum"));
  EXPECT_THAT(Numbers(rows, U"y_sum"), ElementsAre(3, 3));
  EXPECT_THAT(Numbers(rows, U"x_sum"), ElementsAre(30, 40));
}

TEST_P(AggregateTest, MakesATable) {
  AddTable("T", {{U"day", {0, 30, 61, 5}}, {U"g", {1, 1, 1, 2}}, {U"x", {1, 2, 4, 16}}});
  AggregateRequest query{.items = {{U"x"}, {U"x", aggregator::mean}, {U"x", aggregator::q2}},
                         .smallest = {U"x"}};
  query.Every(U"day", U"MONTH");
  FillField(query.steps.idFormatName, U"MONYY7.");
  Selection rows{.table = "T"};
  rows.by.columns = {U"g"};
  const std::string made = AskAggregateTable(address, rows, query);
  std::vector<std::string> lines = RowLines(AskRows(address, {.rows = {made}}));
  std::ranges::sort(lines);
  for (std::string& line : lines) line.erase(1, line.find_last_of(' ', line.find("1960")) - 1);
  EXPECT_THAT(lines, ElementsAre("1 JAN1960 3 1.5 1.5 1", "1 FEB1960 . . . .", "1 MAR1960 4 4 4 4",
                                 "2 JAN1960 16 16 16 16", "2 FEB1960 . . . .", "2 MAR1960 . . . ."));
  EXPECT_EQ(AskAggregateTable(address, {"T"}, {}), "");  // without groups there is no table
}

TEST_P(AggregateTest, DistinguishesInfiniteNumbers) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  AddTable("T", {{U"g", {kInfinity, 1, -kInfinity, kInfinity, kMissing}}, {U"x", {1, 2, 4, 8, 16}}});
  AggregateRequest query{.items = {{U"x"}}};
  EXPECT_THAT(Ask(query, {U"g"}), ElementsAre("-inf 4", "1 2", "inf 9"));
}

TEST_P(AggregateTest, NamesTheColumnsOfATable) {
  const Text longName(30, U'n');
  AddTable("T", {{U"day", {0}}, {U"g", {1}}, {U"x", {1}}, {longName, {2}}});
  namespace a = aggregator;
  AggregateRequest query{.items = {{longName, a::stdErr},
                                   {U"x", a::mode},
                                   {.column = U"x", .aggregator = a::mode, .format = U"8.2"},
                                   {.column = U"x", .aggregator = a::percentile, .percentiles = {10, 20}},
                                   {.column = U"x", .aggregator = a::percentile, .percentiles = {30}},
                                   {U"x", a::nMiss},
                                   {U"x", a::min}},
                         .smallest = {U"x"}};
  query.Every(U"day", U"MONTH");
  const std::string made = AskAggregateTable(address, {.table = "T", .by = {.columns = {U"g"}}}, query);
  std::vector<Text> names;
  const QJTable rows = AskRows(address, {.rows = {made}});
  for (const QJTabColumn& column : rows.Columns()) names.push_back(column.Name());
  EXPECT_THAT(names, ElementsAre(U"g", U"g_f", U"day", U"day_f", U"_x_Min_", U"_x_NMiss_",
                                 U"_" + longName.substr(0, 23) + U"_StdErr_", U"_x_Mode_", U"_x_Mode_1_",
                                 U"_x_P_0_0_", U"_x_P_0_1_", U"_x_P_1_0_", U"x"));
  EXPECT_EQ(AskTable(address, made).partitionBy, Text(U"g\0day\0", 6));
}

TEST_P(AggregateTest, WindowsOfPartitionsBeginWithTheirRows) {
  AddTable("PLAIN", {{U"day", {95, 40, 3}}, {U"g", {1, 1, 1}}, {U"x", {40, 20, 10}}});
  Selection rows{.table = "PLAIN"};
  rows.by.columns = {U"g"};
  rows.by.order = {{U"day"}};
  RenameTemporary(address, AskPartition(address, rows), "T");
  AggregateRequest query{.items = {{U"x"}}};
  query.Every(U"day", U"MONTH", U"QUARTER");
  const auto ask = [&](std::uint32_t flags) {
    query.steps.aggregateFlags = AggregateParms::kInOrder | flags;
    return Ask(query, {U"g"});
  };
  EXPECT_THAT(ask(0), ElementsAre("1 0 .", "1 31 .", "1 91 60"));
  EXPECT_THAT(ask(AggregateParms::kPartWindows), ElementsAre("1 0 10", "1 31 30", "1 91 60"));
  EXPECT_THAT(ask(AggregateParms::kPartWindows | AggregateParms::kEachRow),
              ElementsAre("1 3 10", "1 40 30", "1 95 60"));
  EXPECT_THAT(ask(AggregateParms::kPartWindows | AggregateParms::kWithoutRow),
              ElementsAre("1 3 .", "1 40 10", "1 95 20"));
  EXPECT_THAT(ask(AggregateParms::kWindowToDate), ElementsAre("1 0 10", "1 31 30", "1 91 40"));
  // Other sort orders don't allow this.
  rows.by.order = {{U"day", true}};
  AskDrop(address, "T");
  RenameTemporary(address, AskPartition(address, rows), "T");
  EXPECT_THAT(ask(0), ElementsAre("1 0 .", "1 31 .", "1 60 30", "1 91 60"));
}

TEST_P(AggregateTest, ComputesRunningTotalsWithinAStep) {
  AddTable("T", {{U"day", {20, 3, 40, 5}}, {U"x", {1, 2, 4, 8}}});
  AggregateRequest query{.items = {{U"x"}}};
  query.Every(U"day", U"MONTH");
  query.steps.aggregateFlags = AggregateParms::kEachRow;
  EXPECT_THAT(Ask(query), ElementsAre("20 1", "3 3", "5 11", "40 4"));
}

TEST_P(AggregateTest, DividesNumbersIntoBins) {
  AddTable("T", {{U"id", {5, 45, 55, 60}}, {U"x", {1, 2, 4, 8}}});
  AggregateRequest query{.items = {{U"x"}}};
  AggregateParms& steps = query.Every(U"id", {}).steps;
  steps.binStart = 100;
  steps.binEnd = 110;
  EXPECT_THAT(Ask(query), ElementsAre("0 1", "10 .", "20 .", "30 .", "40 2", "50 12"));
  steps.windowBinStart = 0;
  steps.windowBinEnd = 30;
  EXPECT_THAT(Ask(query), ElementsAre("0 .", "10 .", "20 1", "30 .", "40 2", "50 14"));
  steps.aggregateFlags = AggregateParms::kNoFilling;
  EXPECT_THAT(Ask(query), ElementsAre("20 1", "40 2", "50 14"));
  steps.windowBinEnd = 70;  // longer than all bins together
  EXPECT_THAT(Ask(query), ElementsAre("0 .", "40 .", "50 ."));
  steps.windowBinStart = 5;
  steps.windowBinEnd = 35;
  EXPECT_EQ(StatusOfRequest([&] { Ask(query); }), ZOLT_E_BIN_EDGES);
}

// Rounding errors may place a value in the bin before the first one.
TEST_P(AggregateTest, WindowsMayBeginOneBinBeforeTheValues) {
  AddTable("T", {{U"id", {-1.65, -1.55}}, {U"x", {1, 2}}});
  AggregateRequest query{.items = {{U"x"}}};
  AggregateParms& steps = query.Every(U"id", {}).steps;
  steps.binStart = steps.windowBinStart = 0;
  steps.binEnd = 0.1;
  steps.windowBinEnd = 0.2;
  EXPECT_THAT(Ask(query), ElementsAre("-1.7 .", "-1.6 3"));
}

// Quarters have 91 or 92 days, half years up to 184.
TEST_P(AggregateTest, UsesCalendarLengthsForWindows) {
  AddTable("T", {{U"day", {182, 365}}, {U"x", {1, 1}}});
  AggregateRequest query{.items = {{U"x"}}};
  query.Every(U"day", U"DAY", U"SEMIYEAR").steps.aggregateFlags = AggregateParms::kWindowToDate;
  std::vector<std::string> lines = Ask(query);
  ASSERT_EQ(lines.size(), 184u);
  EXPECT_EQ(lines.front(), "182 1");
  EXPECT_EQ(lines[182], "364 1");
  EXPECT_EQ(lines.back(), "365 2");
  // Weeks have seven days, although day 0 is a Friday.
  query.Every(U"day", U"DAY", U"WEEK").steps.aggregateFlags = 0;
  lines = Ask(query);
  EXPECT_THAT(std::vector(lines.begin() + 5, lines.begin() + 8), ElementsAre("187 .", "188 1", "189 ."));
}

// Day 0 is 1 January 1960.
double DayNumber(std::chrono::year_month_day date) {
  return (std::chrono::sys_days(date) - std::chrono::sys_days(std::chrono::year(1960) / 1 / 1)).count();
}

// Each window ends with a day. It begins after the same day of an earlier month, if that has such a day.
TEST_P(AggregateTest, MovesWindowsByTheCalendar) {
  using namespace std::chrono;
  // The day from which on windows of so many months don't contain this one.
  const auto endOf = [](double day, int length) {
    const year_month_day date = sys_days(year(1960) / 1 / 1) + days(static_cast<int>(day));
    const year_month month = year_month(date.year(), date.month()) + months(length);
    const year_month_day last = month / std::chrono::last;
    return DayNumber(std::min(month / date.day(), last));
  };
  const double first = DayNumber(year(2022) / 12 / 20), last = DayNumber(year(2025) / 4 / 2);
  std::vector<double> day, x;
  for (double next = first; next <= last; ++next) {
    const int row = static_cast<int>(next - first);
    if (row > 0 && next < last && (row % 7 == 3 || row % 100 < 40)) continue;
    day.push_back(next);
    x.push_back(row * 37 % 101);
  }
  AddTable("T", {{U"day", day}, {U"x", x}, {U"g", std::vector<double>(x.size(), 1)}});
  const std::pair<Text, int> windows[] = {{U"MONTH", 1},  {U"MONTH2", 2}, {U"QTR", 3},
                                          {U"MONTH5", 5}, {U"YEAR", 12},  {U"YEAR2", 24}};
  for (const auto& [window, length] : windows) {
    std::vector<std::string> expected, withRows;
    for (double end = first; end <= last; ++end) {
      std::vector<double> values;
      for (std::size_t i = 0; i < day.size(); ++i) {
        if (day[i] <= end && endOf(day[i], length) > end) values.push_back(x[i]);
      }
      const bool isComplete = endOf(first - 1, length) <= end;
      std::ranges::sort(values);
      const std::size_t half = values.size() / 2;
      const std::string key = NumberToText(end, 8);
      if (!isComplete || values.empty()) {
        expected.push_back(key + (isComplete ? " 0 . ." : " . . ."));
        continue;
      }
      const double median = values.size() % 2 ? values[half] : (values[half - 1] + values[half]) / 2;
      expected.push_back(key + ' ' + std::to_string(values.size()) + ' ' +
                         NumberToText(std::accumulate(values.begin(), values.end(), 0.0), 8) + ' ' +
                         NumberToText(median, 8));
      withRows.push_back(expected.back());
    }
    ASSERT_GT(withRows.size(), 50u);
    AggregateRequest query{.items = {{U"x", aggregator::n}, {U"x"}, {U"x", aggregator::q2}}};
    query.Every(U"day", U"DAY", window);
    const auto inGroup = [&] {
      std::vector<std::string> lines = Ask(query, {U"g"});
      for (std::string& line : lines) line.erase(0, 2);
      return lines;
    };
    EXPECT_EQ(Ask(query), expected) << ToUtf8(window);
    EXPECT_EQ(inGroup(), expected) << ToUtf8(window);
    query.steps.aggregateFlags = AggregateParms::kNoFilling;
    EXPECT_EQ(Ask(query), withRows) << ToUtf8(window);
    EXPECT_EQ(inGroup(), withRows) << ToUtf8(window);
  }
}

// Hours of the last days of January leave the windows together, at the end of February.
TEST_P(AggregateTest, MovesWindowsOfHoursByTheCalendar) {
  using namespace std::chrono;
  constexpr double kHour = 3600;
  const double begin = DayNumber(year(2025) / 1 / 1) * 24;
  std::vector<double> times;
  for (int hour = 0; hour < 90 * 24; ++hour) times.push_back((begin + hour) * kHour);
  AddTable("T", {{U"t", times}, {U"x", std::vector<double>(times.size(), 1)}});
  AggregateRequest query{.items = {{U"x"}}};
  query.Every(U"t", U"HOUR", U"DTMONTH");
  const std::vector<std::string> lines = Ask(query);
  ASSERT_EQ(lines.size(), times.size());
  const auto windowOf = [&](int month, int day, int hour) {
    const double step = DayNumber(year(2025) / month / day) * 24 + hour - begin;
    const std::string& line = lines.at(static_cast<std::size_t>(step));
    return line.substr(line.find(' ') + 1);
  };
  EXPECT_EQ(windowOf(1, 31, 22), ".");
  EXPECT_EQ(windowOf(1, 31, 23), std::to_string(31 * 24));
  EXPECT_EQ(windowOf(2, 28, 22), std::to_string(31 * 24));  // from 28 January, 23:00
  EXPECT_EQ(windowOf(2, 28, 23), std::to_string(28 * 24));
  EXPECT_EQ(windowOf(3, 14, 23), std::to_string(28 * 24));
  EXPECT_EQ(windowOf(3, 30, 5), std::to_string(29 * 24 + 6));  // from 1 March
}

TEST_P(AggregateTest, KeepsTheLengthOfWindowsForOtherClients) {
  using namespace std::chrono;
  std::vector<double> day;
  for (int i = 0; i < 59; ++i) day.push_back(DayNumber(year(2025) / 1 / 1) + i);
  AddTable("T", {{U"day", day}});
  AggregateRequest query{.items = {{U"day", aggregator::n}}};
  query.Every(U"day", U"DAY", U"MONTH");
  const Relay others = ForOtherClients(address);
  for (const auto& [server, expected] : {std::pair(address, 28), std::pair(others.address, 31)}) {
    EXPECT_EQ(AskAggregates(server, {"T"}, query).at(0).Columns().back().Numbers().back(), expected);
  }
}

TEST_P(AggregateTest, RefusesInvalidParameters) {
  AddTable("T", {{U"day", {0, 36'000}}, {U"none", {kMissing, kMissing}}, {U"x", {1, 2}}});
  const auto ask = [&](TextView time, TextView interval, std::uint32_t aggregator) {
    AggregateRequest query{.items = {{U"x", aggregator}}};
    query.Every(Text(time), Text(interval));
    return [=, this] { Ask(query); };
  };
  EXPECT_EQ(StatusOfRequest(ask(U"day", U"MOON", 0)), ZOLT_E_BIN_INTERVAL);
  EXPECT_EQ(StatusOfRequest(ask(U"day", U"", 0)), ZOLT_E_BIN_INTERVAL);  // no bin bounds
  EXPECT_EQ(StatusOfRequest(ask(U"none", U"DAY", 0)), ZOLT_E_ID_VAR_EMPTY);
  EXPECT_EQ(StatusOfRequest(ask(U"day", U"DAY", 3)), ZOLT_E_UNKNOWN_STATISTIC);
  EXPECT_EQ(StatusOfRequest(ask(U"day", U"DAY", 0x20000000)), ZOLT_E_UNKNOWN_STATISTIC);
  EXPECT_EQ(StatusOfRequest(ask(U"day", U"DAY", aggregator::first)), ZOLT_E_EDGE_ID_MISSING);
  // More steps than fit into memory.
  AggregateRequest query;
  AggregateParms& steps = query.Every(U"day", {}).steps;
  steps.binStart = 0;
  steps.binEnd = 1e-7;
  EXPECT_EQ(StatusOfRequest([&] { Ask(query); }), ZOLT_E_MEMORY_LIMIT);
  // The steps of an endless window aren't counted one by one.
  steps.binEnd = 1e-11;
  steps.windowBinStart = 0;
  steps.windowBinEnd = 36'000;
  for (const std::uint32_t flags : {0u, AggregateParms::kWindowToDate}) {
    steps.aggregateFlags = AggregateParms::kNoFilling | flags;
    EXPECT_EQ(StatusOfRequest([&] { Ask(query); }), ZOLT_E_MEMORY_LIMIT);
  }
}

// Results that can't be sent are refused before they are computed, unless they are saved as a table.
TEST_P(AggregateTest, RefusesMoreStepsThanAReplyHas) {
  const std::string table(30, 'T');  // long names fill a reply with fewer steps
  const Text column(30, U'x');
  AddTable(table, {{U"second", {0, 5, 30e6, 60e6}}, {column, {1, 2, 3, 4}}, {U"g", {1, 2, 1, 1}}});
  AggregateRequest filled{.items = {{column}}};
  filled.Every(U"second", {});
  filled.steps.binStart = 0;
  filled.steps.binEnd = 1;
  AggregateRequest moving = filled;
  moving.steps.aggregateFlags = AggregateParms::kNoFilling;
  moving.steps.windowBinStart = 0;
  moving.steps.windowBinEnd = 29e6;
  const MemoryPeak peak(ProcessIds().front());
  for (const AggregateRequest& query : {filled, moving}) {
    for (const std::vector<Text>& by : {std::vector<Text>(), {U"g"}}) {
      const Selection rows{.table = table, .by = {.columns = by}};
      EXPECT_EQ(StatusOfRequest([&] { AskAggregates(address, rows, query); }), ZOLT_E_MEMORY_LIMIT);
    }
  }
  EXPECT_LT(peak.Growth(), 100 << 20);
}

// Daily values around the new year of a leap year, with gaps, compared with R's aggregate.
TEST_P(AggregateTest, AgreesWithR) {
  std::vector<double> day, x;
  for (int i = 0; i < 100; ++i) {
    if (i % 7 == 3 || (i > 40 && i < 52)) continue;
    day.push_back(21'903 + i);  // from 20 December 2019
    x.push_back(i * 37 % 101);
  }
  AddTable("T", {{U"day", day}, {U"x", x}});
  namespace a = aggregator;
  AggregateRequest query{.items = {{U"x", a::n}, {U"x"}, {U"x", a::std}, {U"x", a::q2}}};
  const auto expect = [&](const std::vector<std::vector<double>>& rows) {
    const std::vector<QJTable> tables = AskAggregates(address, {"T"}, query);
    const auto columns = tables.at(0).Columns();
    for (const std::vector<double>& row : rows) {
      std::size_t found = 0;
      while (found < tables[0].Rows() && TextToNumber(columns[1].TextAt(found)) != row[0]) ++found;
      ASSERT_LT(found, tables[0].Rows()) << row[0];
      for (std::size_t i = 1; i < row.size(); ++i) {
        const double value = columns[2 + i].Numbers()[found];
        EXPECT_TRUE(IsMissing(row[i]) ? IsMissing(value) : std::abs(value / row[i] - 1) < 1e-6)
            << row[0] << ": " << value << " is not " << row[i];
      }
    }
  };
  query.Every(U"day", U"WEEK");
  expect({{21898, 2, 37, 26.16295, 18.5},
          {21905, 6, 376, 27.06782, 65.5},
          {21912, 6, 213, 26.62893, 35},
          {21919, 6, 353, 34.16089, 65},
          {21940, 3, 151, 19.13984, 56},
          {21996, 6, 277, 34.74718, 40.5}});
  query.Every(U"day", U"MONTH");
  expect({{21884, 10, 446, 32.68095, 42},
          {21915, 25, 1305, 28.46635, 53},
          {21946, 17, 884, 30.65330, 52},
          {21975, 24, 1177, 29.72845, 49.5}});
  query.Every(U"day", U"DAY", U"DAY30");
  expect({{21932, 26, 1270, 29.61715, 48.5},
          {21947, 22, 1175, 28.54847, 54.5},
          {21962, 15, 783, 28.92898, 52},
          {21977, 19, 933, 30.50664, 45},
          {21992, 26, 1279, 29.68369, 49.5},
          {22002, 26, 1243, 30.23246, 49.5}});
}

// An ungrouped series is divided into segments for all threads. Adding a constant key makes it a group, which
// one thread processes.
TEST_P(AggregateTest, FindsTheSameInSegmentsOfASeries) {
  std::vector<double> day, x;
  for (int i = 0; i < 5'000; ++i) {
    day.push_back(i % 50 == 7 ? kMissing : i * 7919LL % 4'999 - 400);
    x.push_back(i % 11 == 0 ? kMissing : i * 37 % 101);
  }
  AddTable("T", {{U"day", day}, {U"x", x}, {U"g", std::vector<double>(day.size(), 1)}});
  namespace a = aggregator;
  AggregateRequest query{.items = {{U"x"}, {U"x", a::n}, {U"x", a::q2}, {U"x", a::nDistinct}}};
  const auto expectSame = [&](const Text& interval, const Text& window, std::size_t least) {
    for (const std::uint32_t flags : {0u, AggregateParms::kWindowToDate, AggregateParms::kNoFilling}) {
      query.Every(U"day", interval, window).steps.aggregateFlags = flags;
      const std::vector<std::string> parts = Ask(query);
      std::vector<std::string> all = Ask(query, {U"g"});
      for (std::string& line : all) line.erase(0, 2);
      EXPECT_GE(parts.size(), least);
      EXPECT_EQ(parts, all) << flags;
    }
  };
  expectSame(U"DAY", {}, 1'000);
  expectSame(U"DAY", U"WEEK", 1'000);
  expectSame(U"DAY", U"MONTH", 1'000);
  expectSame(U"MONTH", {}, 49);
  expectSame(U"MONTH", U"QUARTER", 49);
  expectSame(U"MONTH", U"YEAR", 49);  // longer than the default segment
  expectSame(U"DAY", U"YEAR", 1'000);
  for (const std::int32_t shift : {1, -3}) {
    query.steps.windowShift = shift;
    expectSame(U"DAY", U"MONTH", 1'000);
    expectSame(U"MONTH", U"YEAR", 49);
  }
}

// Segments before a window are merged, some are empty, and rows are clustered with long gaps in between.
TEST_P(AggregateTest, FindsTheSameInSegmentsWithLongWindows) {
  std::vector<double> time, x;
  std::vector<std::string> who;
  for (int i = 0; i < 1'500; ++i) {
    const int lump = i * 7 % 5, within = i * 7919 % 1'009 / (1 + lump * lump * 20);
    time.push_back(i % 50 == 7 ? kMissing : lump * lump * 150 + within);
    x.push_back(i % 11 == 0 ? kMissing : i * 37 % 101);
    who.push_back(std::to_string(i * 53 % 997));
  }
  AddTable("T", {{U"t", time}, {U"x", x}, {U"who", {}, who}, {U"g", std::vector<double>(x.size(), 1)}});
  namespace a = aggregator;
  using P = AggregateParms;
  AggregateRequest numbers{.items = {{U"x"}, {U"x", a::n}, {U"x", a::last}}, .edge = U"t"};
  AggregateRequest texts{.items = {{U"who", a::min}, {U"who", a::n}}};
  for (AggregateRequest* const query : {&numbers, &texts}) {
    AggregateParms& steps = query->Every(U"t", {}).steps;
    steps.binStart = steps.windowBinStart = 0;
    steps.binEnd = 1;
    for (const double length : {3, 100, 900, 5'000}) {
      for (const std::uint32_t way : {0u, P::kNoFilling, P::kEachRow}) {
        for (const std::uint32_t kind : {0u, P::kWindowToDate}) {
          steps.windowBinEnd = length;
          steps.aggregateFlags = way | kind;
          std::vector<std::string> all = Ask(*query, {U"g"});
          for (std::string& line : all) line.erase(0, 2);
          EXPECT_GE(all.size(), 300u);
          EXPECT_TRUE(all == Ask(*query)) << length << ' ' << steps.aggregateFlags;
        }
      }
    }
  }
}

// With this many steps, the server maintains a sorted list of values, since searching all of them at each
// step would take too long.
TEST_P(AggregateTest, ComputesRunningMediansAndModes) {
  constexpr std::size_t kSteps = 3'000;
  std::vector<double> time, x, sorted;
  std::vector<std::string> who, expected;
  std::map<double, int> times;
  std::map<std::string, int> timesOfTexts;
  const auto best = [](const auto& counted) {
    return std::ranges::max_element(counted, {}, [](const auto& each) { return each.second; })->first;
  };
  for (std::size_t i = 0; i < kSteps; ++i) {
    time.push_back(static_cast<double>(i));
    x.push_back(i % 13 == 5 ? kMissing : static_cast<double>(i * 7919 % 997) - 500);
    who.push_back(std::to_string(i * i % 89));
    ++timesOfTexts[who.back()];
    if (!IsMissing(x.back())) {
      sorted.insert(std::ranges::upper_bound(sorted, x.back()), x.back());
      ++times[x.back()];
    }
    const std::size_t count = sorted.size();
    const double median = std::midpoint(sorted[(count - 1) / 2], sorted[count / 2]);
    const bool isOne = count == 1 || times[best(times)] > 1;
    const auto step = static_cast<double>(std::min(i, kSteps - 2));  // the last one contains both its bounds
    expected.push_back(NumberToText(step, 8) + ' ' + NumberToText(median, 8) + ' ' +
                       (isOne ? NumberToText(best(times), 8) : ".") + ' ' +
                       NumberToText(static_cast<double>(times.size()), 8) + ' ' + NumberToText(sorted[0], 8));
  }
  expected.erase(expected.end() - 2);
  AddTable("T", {{U"t", time}, {U"x", x}, {U"who", {}, who}, {U"g", std::vector<double>(kSteps, 1)}});
  namespace a = aggregator;
  AggregateRequest query{.items = {{U"x", a::q2}, {U"x", a::mode}, {U"x", a::nDistinct}, {U"x", a::min}}};
  AggregateParms& steps = query.Every(U"t", {}).steps;
  steps.binStart = 0;
  steps.binEnd = 1;
  steps.windowBinStart = -0x1p30;
  steps.windowBinEnd = 0x1p30;
  steps.aggregateFlags = AggregateParms::kWindowToDate;
  EXPECT_EQ(Ask(query), expected);
  std::vector<std::string> inGroup = Ask(query, {U"g"});
  for (std::string& line : inGroup) line.erase(0, 2);
  EXPECT_EQ(inGroup, expected);
  query.items = {{U"who", a::mode}, {U"who", a::nDistinct}};
  EXPECT_EQ(Ask(query).back(), "2998 " + best(timesOfTexts) + ' ' + std::to_string(timesOfTexts.size()));
}

// On a grid, this many steps of other processes are fetched for a few segments at a time.
TEST_P(AggregateTest, SumsLongWindowsOfManySteps) {
  constexpr std::int64_t kSteps = 600'000, kWindow = 250'001;
  std::vector<double> time, x, before(kSteps + 1);  // prefix sums
  for (std::int64_t i = 0; i < kSteps; ++i) {
    const std::int64_t step = i * 7919 % kSteps;
    if (step % 1'000 == 500) continue;
    time.push_back(static_cast<double>(step) + 0.5);
    before[static_cast<std::size_t>(step) + 1] = x.emplace_back(i % 97);
  }
  std::partial_sum(before.begin(), before.end(), before.begin());
  AddTable("T", {{U"t", time}, {U"x", x}});
  AggregateRequest query{.items = {{U"x"}}};
  AggregateParms& steps = query.Every(U"t", {}).steps;
  steps.binStart = steps.windowBinStart = 0;
  steps.binEnd = 1;
  steps.windowBinEnd = kWindow;
  const QJTable rows = AskRows(address, {.rows = {AskAggregateTable(address, {"T"}, query)}});
  ASSERT_EQ(rows.Rows(), std::size_t{kSteps});
  const std::span<const double> sums = rows.Columns()[2].Numbers();
  EXPECT_TRUE(IsMissing(sums[kWindow - 2]));
  for (std::size_t end = kWindow; end <= kSteps; ++end) {
    ASSERT_EQ(sums[end - 1], before[end] - before[end - kWindow]) << end;
  }
}

// Rows of this many steps are buffered until they can be added in step order and then table order.
TEST_P(AggregateTest, AddsRowsOfDistantStepsInOrder) {
  std::vector<double> time, x;
  std::map<double, double> sums;
  for (std::int64_t i = 0; i < 300'000; ++i) {
    sums[time.emplace_back(i * i % 1'000'003 % 500'000 * 1'000)] += x.emplace_back(i % 97);
  }
  AddTable("T", {{U"t", time}, {U"x", x}});
  AggregateRequest query{.items = {{U"x"}}};
  AggregateParms& steps = query.Every(U"t", {}).steps;
  steps.binStart = 0;
  steps.binEnd = 1;
  steps.idEnd = 1e9;
  steps.aggregateFlags = AggregateParms::kNoFilling;
  const QJTable rows = AskRows(address, {.rows = {AskAggregateTable(address, {"T"}, query)}});
  ASSERT_EQ(rows.Rows(), sums.size());
  std::size_t row = 0;
  for (const auto& [step, sum] : sums) {
    ASSERT_EQ(rows.Columns()[0].Numbers()[row], step);
    ASSERT_EQ(rows.Columns()[2].Numbers()[row++], sum);
  }
}

// Rows with text values can't be buffered, so they take another code path.
TEST_P(AggregateTest, TreatsBothZerosAsOneStep) {
  AddTable("T", {{U"t", {0.0, -0.0, 0.0, -0.0, 1e6}},
                 {U"g", {1, 1, 1, 1, 1}},
                 {U"x", {1, 2, 3, 4, 5}},
                 {U"who", {}, {"a", "b", "c", "d", "e"}}});
  for (const Text column : {U"x", U"who"}) {
    for (const Text interval : {U"", U"SECOND"}) {
      AggregateRequest query{.items = {{column, aggregator::n}}};
      AggregateParms& steps = query.Every(U"t", interval).steps;
      if (interval.empty()) steps.binStart = 0, steps.binEnd = 1;
      steps.aggregateFlags = AggregateParms::kNoFilling;
      const auto expected = ElementsAre(testing::EndsWith(" 4"), testing::EndsWith(" 1"));
      EXPECT_THAT(Ask(query), expected);
      EXPECT_THAT(Ask(query, {U"g"}), expected);
    }
  }
}

// The last days of January are all shifted to the last day of February, each with its own time. So some rows
// move beyond the last step or before the first one.
TEST_P(AggregateTest, LosesNoRowThatIsShiftedBeyondTheSteps) {
  constexpr double kHour = 3600;
  std::vector<double> times;
  for (int hour = 28 * 24 + 2; hour < 30 * 24 + 6; ++hour) times.insert(times.end(), 40, hour * kHour);
  const std::vector<double> ones(times.size(), 1);
  AddTable("T", {{U"t", times}, {U"x", ones}, {U"g", ones}});
  AggregateRequest query{.items = {{U"x"}}};
  query.Every(U"t", U"HOUR", U"DTMONTH").steps.windowShift = 1;
  query.steps.aggregateFlags |= AggregateParms::kWindowToDate;
  const std::vector<std::string> parts = Ask(query);
  std::vector<std::string> all = Ask(query, {U"g"});
  for (std::string& line : all) line.erase(0, 2);
  EXPECT_EQ(parts, all);
  ASSERT_FALSE(parts.empty());
  EXPECT_THAT(parts.back(), testing::HasSubstr(std::to_string(times.size())));
}

// Numbers with the same formatted text form one group, and thus one time series with common windows.
TEST_P(AggregateTest, FindsTheSameForNumbersThatShareTheirTexts) {
  constexpr int kRows = 10'000;
  std::vector<double> days, texts, values, x;
  std::mt19937 random(3);
  for (int i = 0; i < kRows; ++i) {
    const double group = static_cast<double>(random() % 90) + 0.5;
    days.push_back(18'263 + static_cast<double>(random() % 200));
    texts.push_back(group);
    values.push_back(group * (1 + static_cast<double>(random() % 3) * 0x1p-52));
    x.push_back(static_cast<double>(random() % 1000));
  }
  AddTable("EXACT", {{U"day", days}, {U"g", texts}, {U"x", x}});
  AddTable("NEAR", {{U"day", days}, {U"g", values}, {U"x", x}});
  const Text windows[] = {U"", U"MONTH"};
  for (const std::uint32_t flags : {0u, AggregateParms::kNoFilling}) {
    for (const Text& window : windows) {
      AggregateRequest query{.items = {{U"x"}, {U"x", aggregator::max}}};
      query.Every(U"day", U"DAY", window).steps.aggregateFlags |= flags;
      const auto ask = [&](const std::string& table) {
        return Lines(AskAggregates(address, {.table = table, .by = {.columns = {U"g"}}}, query).at(0));
      };
      EXPECT_EQ(ask("NEAR"), ask("EXACT")) << flags;
    }
  }
}

// Order statistics of all rows use other algorithms than those of groups, of which there is one here.
TEST_P(AggregateTest, FindsTheSameInAllRowsAndInOneGroup) {
  std::vector<double> often, once, day;
  for (int i = 0; i < 20'000; ++i) {
    often.push_back(i % 11 == 0 ? kMissing : i % 13 == 0 ? MissingOfRank(3) : i * 37 % 101 / 4.0);
    once.push_back(i * 7919LL % 20'011 - 9'000);
    day.push_back(i % 3 == 0 ? 500 : i * 31 % 900);
  }
  AddTable("T", {{U"often", often}, {U"once", once}, {U"day", day}, {U"g", std::vector<double>(20'000, 1)}});
  namespace a = aggregator;
  AggregateRequest query;
  for (const TextView column : {U"often", U"once"}) {
    for (const std::uint32_t each : {a::q1, a::mean, a::q2, a::nDistinct, a::mode}) {
      query.items.push_back({Text(column), each});
    }
    query.items.push_back(
        {.column = Text(column), .aggregator = a::percentile, .percentiles = {0, 99.9, 50}});
  }
  query.items.push_back({.column = U"day", .aggregator = a::mode, .format = U"MONYY7."});
  query.items.push_back({.column = U"day", .aggregator = a::nDistinct, .format = U"MONYY7."});
  const auto expectSame = [&] {
    std::vector<std::string> ofGroup = Ask(query, {U"g"});
    for (std::string& line : ofGroup) line.erase(0, 2);
    EXPECT_EQ(Ask(query), ofGroup);
    EXPECT_EQ(ofGroup.size(), 3u);
  };
  expectSame();
  query.steps.aggregateFlags = AggregateParms::kAnyMode;
  ofRows = flag::keepMissing;
  expectSame();
  for (const TextView clause : {U"once = 5", U"often = 2 or once < -8990", U"once > 10000 and day ne 500"}) {
    where = clause;
    expectSame();
  }
  query.items.resize(2);    // which need all values, and which don't
  where = U"once > 99999";  // selects no rows
  EXPECT_THAT(Ask(query), ElementsAre(". ."));
}

TEST_P(AggregateTest, KeepsTheDigitsOfLargeValues) {
  std::vector<double> x{1000000.2};
  for (int i = 0; i < 500; ++i) x.insert(x.end(), {1000000.1, 1000000.3});
  AddTable("T", {{U"x", x}});
  const auto tables =
      AskAggregates(address, {"T"}, {.items = {{U"x", aggregator::css}, {U"x", aggregator::std}}});
  EXPECT_NEAR(tables.at(0).Columns()[2].Numbers()[0], 0.1, 1e-7);
  EXPECT_NEAR(tables.at(0).Columns()[3].Numbers()[0], 10, 1e-6);
}

// Aggregate states are smaller if only sums, means or extremes are requested.
TEST_P(AggregateTest, FindsTheSameWhateverElseIsRequested) {
  const std::vector<double> groups[] = {{kMissing, kMissing},
                                        {kMissing, 0.1, 0.1, 0.1},
                                        {1e308, 1e308},
                                        {HUGE_VAL, 1, -5},
                                        {1, -HUGE_VAL, HUGE_VAL},
                                        {-3},
                                        {1e15 + 1, 1e15 + 3, MissingOfRank(3)}};
  std::vector<double> g, x;
  for (std::size_t i = 0; i < std::size(groups); ++i) {
    g.insert(g.end(), groups[i].size(), static_cast<double>(i));
    x.insert(x.end(), groups[i].begin(), groups[i].end());
  }
  AddTable("T", {{U"g", g}, {U"x", x}});
  const auto ask = [&](const AggregateRequest& query, std::uint32_t code) {
    const QJTable table = AskAggregates(address, {.table = "T", .by = {.columns = {U"g"}}}, query).at(0);
    const auto column = std::ranges::find(table.Columns(), FindAggregator(code)->heading, &QJTabColumn::Name);
    std::vector<std::string> texts;
    for (const double value : column->Numbers()) texts.push_back(NumberToText(value, 30));
    return texts;
  };
  namespace a = aggregator;
  for (const std::uint32_t code : {a::n, a::sum, a::mean, a::min, a::max}) {
    EXPECT_EQ(ask({.items = {{U"x", code}}}, code), ask({.items = {{U"x", code}, {U"x", a::std}}}, code))
        << code;
  }
}

// Which zero is found first depends on thread timing.
TEST_P(AggregateTest, TreatsBothZerosAsEqual) {
  AddTable("T", {{U"x", {-0.0, -0.0, 5}}, {U"day", {1, 1, 1}}});
  namespace a = aggregator;
  AggregateRequest query;
  for (const std::uint32_t each : {a::mode, a::q2, a::min}) query.items.push_back({U"x", each});
  for (const TextView interval : {U"", U"DAY"}) {
    if (!interval.empty()) query.Every(U"day", Text(interval));
    const QJTable table = AskAggregates(address, {"T"}, query).at(0);
    for (const QJTabColumn& column : table.Columns().last(3)) {
      EXPECT_EQ(column.Numbers()[0], 0);
      EXPECT_FALSE(std::signbit(column.Numbers()[0])) << ToUtf8(column.Name()) << interval.size();
    }
  }
}

TEST_P(AggregateTest, ComputesMeansWhenSumsOverflow) {
  constexpr std::size_t kRows = 3000;
  std::vector<double> x(kRows);
  for (std::size_t i = 0; i < kRows; ++i) x[i] = i % 2 == 0 ? 1.5e308 : 1.5001e308;
  AddTable("T", {{U"x", x}, {U"g", std::vector<double>(kRows, 1)}});
  const AggregateRequest query{.items = {{U"x", aggregator::mean}, {U"x", aggregator::std}}};
  for (const std::vector<Text>& by : {std::vector<Text>(), {U"g"}}) {
    const QJTable table = AskAggregates(address, {.table = "T", .by = {.columns = by}}, query).at(0);
    const auto means = std::ranges::find(table.Columns(), U"MEAN", &QJTabColumn::Name);
    ASSERT_NE(means, table.Columns().end());
    EXPECT_NEAR(means->Numbers()[0] / 1.50005e308, 1, 1e-12);
  }
  EXPECT_NEAR(AskSummary(address, {"T"}, std::array{Text(U"x")}).at(0).mean / 1.50005e308, 1, 1e-12);
}

// Columns with few distinct numbers are dictionary-encoded from the third scan on. In some chunks values are
// missing.
TEST_P(AggregateTest, SumsDictionaryEncodedColumnsSeparately) {
  constexpr int kRows = 400'000;
  namespace a = aggregator;
  std::vector<double> few, many, small, tenths, large;
  std::mt19937 random(5);
  for (int i = 0; i < kRows; ++i) {
    few.push_back(i % 1001 == 0 ? kMissing : static_cast<double>(random() % 7));
    many.push_back(static_cast<double>(random() % 2500));
    small.push_back(i > 390'000 && i % 3 == 0 ? kMissing : static_cast<double>(random() % 9) - 4);
    tenths.push_back(static_cast<double>(random() % 5) / 10 + 0.1);
    large.push_back(i < 9000 && i % 2 ? MissingOfRank(4)
                                      : 1e12 + static_cast<double>(random() % 4096) / 1024);
  }
  AddTable("T", {{U"few", few}, {U"many", many}, {U"small", small}, {U"tenths", tenths}, {U"large", large}});
  AggregateRequest query;
  for (const TextView column : {U"large", U"small", U"tenths"}) {
    for (const std::uint32_t code : {a::n, a::mean, a::min, a::max})
      query.items.push_back({Text(column), code});
  }
  for (const auto& [name, keys] : {std::pair(U"few", &few), std::pair(U"many", &many)}) {
    std::vector<std::vector<double>> first;
    for (int time = 0; time < 3; ++time) {
      const auto tables = AskAggregates(address, {.table = "T", .by = {.columns = {name}}}, query);
      std::vector<std::vector<double>> all;
      for (std::size_t k = 0; const std::vector<double>* const values : {&large, &small, &tenths}) {
        std::map<double, std::vector<double>> groups;
        for (std::size_t i = 0; i < kRows; ++i) {
          if (!IsMissing((*keys)[i]) && !IsMissing((*values)[i])) groups[(*keys)[i]].push_back((*values)[i]);
        }
        const QJTable& table = tables.at(k++);
        ASSERT_EQ(table.Rows(), groups.size());
        for (std::size_t row = 0; row < table.Rows(); ++row) {
          const std::vector<double>& its = groups.at(*TextToNumber(table.Columns()[1].TextAt(row)));
          const auto found = [&](std::uint32_t code) {
            return std::ranges::find(table.Columns(), FindAggregator(code)->heading, &QJTabColumn::Name)
                ->Numbers()[row];
          };
          const auto mean = static_cast<double>(std::accumulate(its.begin(), its.end(), 0.0L) / its.size());
          all.push_back({found(a::n), found(a::mean), found(a::min), found(a::max)});
          ASSERT_THAT(all.back(), ElementsAre(its.size(), testing::DoubleEq(mean), std::ranges::min(its),
                                              std::ranges::max(its)));
        }
      }
      if (time == 0) first = all;
      ASSERT_TRUE(all == first) << time;
    }
  }
}

// If a median is requested as well, the standard deviation is computed from the list of values, in which
// frequent values are only counted.
TEST_P(AggregateTest, ComputesStandardDeviationsFromValueLists) {
  std::vector<double> g, x;
  std::mt19937 random(7);
  for (int i = 0; i < 60'000; ++i) {
    g.push_back(i < 3 ? 3 + i / 2 : i % 3);
    const double value =
        g.back() == 0 ? 0.1 : 1e9 + static_cast<double>(random() % (g.back() == 1 ? 9 : 99'999));
    x.push_back(i % 17 == 2 ? kMissing : value);
  }
  AddTable("T", {{U"g", g}, {U"x", x}});
  namespace a = aggregator;
  const auto ask = [&](std::uint32_t code, std::uint32_t other) {
    const auto tables = AskAggregates(address, {.table = "T", .by = {.columns = {U"g"}}},
                                      {.items = {{U"x", code}, {U"x", other}}});
    const auto column =
        std::ranges::find(tables.at(0).Columns(), FindAggregator(code)->heading, &QJTabColumn::Name);
    std::vector<std::string> texts;
    for (const double value : column->Numbers()) texts.push_back(NumberToText(value, 9));
    return texts;
  };
  for (const std::uint32_t code : {a::std, a::stdErr, a::var, a::uss, a::css, a::t, a::prT, a::cv}) {
    EXPECT_EQ(ask(code, a::q2), ask(code, a::nMiss)) << code;
  }
}

// Repeated queries use the cached group numbers of rows while the table stays unchanged.
TEST_P(AggregateTest, InvalidatesCachedGroupsWhenRowsChange) {
  constexpr int kRows = 800'000, kGroups = 4000;
  std::vector<double> g, x;
  std::mt19937 random(3);
  for (int i = 0; i < kRows; ++i) g.push_back(random() % kGroups / 2.0), x.push_back(random() % 10);
  AddTable("T", {{U"g", g}, {U"x", x}});
  const auto check = [&](TextView clause, auto counts) {
    std::map<double, double> expected;
    for (int i = 0; i < kRows; ++i) {
      if (counts(i)) expected[g[i]] += x[i];
    }
    for (int time = 0; time < 3; ++time) {
      const Selection rows{.table = "T", .where = Text(clause), .by = {.columns = {U"g"}}};
      const QJTable table = AskAggregates(address, rows, {.items = {{U"x"}}}).at(0);
      std::map<double, double> found;
      for (std::size_t i = 0; i < table.Rows(); ++i) {
        found[*TextToNumber(table.Columns()[1].TextAt(i))] = table.Columns()[3].Numbers()[i];
      }
      ASSERT_TRUE(found == expected) << time;
    }
  };
  check(U"", [](int) { return true; });
  check(U"x > 1", [&](int i) { return x[i] > 1; });
  AskUpdate(address, {.table = "T", .where = U"x = 9"}, U"g = g + 1;");
  for (int i = 0; i < kRows; ++i) g[i] += x[i] == 9;
  check(U"", [](int) { return true; });
  AskDeleteRows(address, {.table = "T", .where = U"g < 5 or x = 3"});
  check(U"", [&](int i) { return g[i] >= 5 && x[i] != 3; });
}

// With this many groups, most rows are buffered for the thread that owns their group.
TEST_P(AggregateTest, FindsTheSameInManyGroups) {
  struct Group {
    std::vector<double> values;
    double last = 0, lastAt = -1;
  };
  std::map<std::pair<double, double>, Group> expected;
  std::vector<double> day, g, x, at;
  for (int i = 0; i < 60'000; ++i) {
    const auto next = [&](int factor, int most) {
      return static_cast<double>(i * 7919LL * factor % 99'991 % most);
    };
    day.push_back(next(3, 300));
    g.push_back(next(5, 97));
    x.push_back(i % 11 == 0 ? kMissing : next(7, 1000));
    at.push_back(i * 7919LL % 60'013);  // all distinct
    Group& group = expected[{g.back(), std::floor(day.back() / 10)}];
    if (IsMissing(x.back())) continue;
    group.values.push_back(x.back());
    if (at.back() > group.lastAt) group.lastAt = at.back(), group.last = x.back();
  }
  AddTable("T", {{U"day", day}, {U"g", g}, {U"x", x}, {U"at", at}});
  AggregateRequest query{.items = {{U"x"}, {U"x", aggregator::q2}, {U"x", aggregator::lastNotEmpty}},
                         .edge = U"at"};
  query.Every(U"day", {}).steps.binStart = 0;
  query.steps.binEnd = 10;
  query.steps.aggregateFlags = AggregateParms::kNoFilling;
  const std::vector<QJTable> tables =
      AskAggregates(address, {.table = "T", .by = {.columns = {U"g"}}}, query);
  const auto columns = tables.at(0).Columns();
  ASSERT_EQ(tables[0].Rows(), expected.size());
  for (std::size_t row = 0; row < expected.size(); ++row) {
    Group& group =
        expected.at({*TextToNumber(columns[1].TextAt(row)), *TextToNumber(columns[2].TextAt(row)) / 10});
    std::vector<double>& values = group.values;
    std::ranges::sort(values);
    const std::size_t half = values.size() / 2;
    const double sum = std::accumulate(values.begin(), values.end(), 0.0);
    const double median = values.size() % 2 ? values[half] : (values[half - 1] + values[half]) / 2;
    ASSERT_EQ(columns[4].Numbers()[row], sum);
    ASSERT_EQ(columns[5].Numbers()[row], median);
    ASSERT_EQ(columns[6].Numbers()[row], group.last);
  }
}

// Tables of many groups with several keys. If several numbers have the same text, the smallest one is stored.
TEST_P(AggregateTest, StoresManyGroupsWithSeveralKeys) {
  for (const double behind : {0.0, 0x1p-52}) {  // a difference that texts don't show
    std::map<std::pair<std::string, double>, double> expected;
    std::vector<std::string> a;
    std::vector<double> b, x;
    for (int i = 0; i < 100'000; ++i) {
      const double number = i % 13 == 0 ? kMissing : static_cast<double>(i * 7919LL % 99'991 % 500);
      a.push_back(i % 17 == 0 ? "" : "a" + std::to_string(i * 23'757LL % 99'991 % 300));
      b.push_back(number * (1 + behind * (i % 3)));
      x.push_back(i % 1000);
      if (!IsMissing(number) && !a.back().empty()) expected[{a.back(), number}] += x.back();
    }
    AddTable("MANY", {{U"a", {}, a}, {U"b", b}, {U"x", x}});
    const Selection rows{.table = "MANY",
                         .by = {.columns = {U"a", U"b"}, .flags2 = flag2::withoutPartitions}};
    const std::string made = AskAggregateTable(address, rows, {.items = {{U"x"}}});
    const std::unique_ptr<RowStream> found = OpenRows(address, {.rows = {made}});
    const std::vector<RowStream::Column>& columns = found->Columns();
    std::size_t count = 0;
    std::pair<std::string, double> before;
    for (const char* row; (row = found->Next()); ++count) {
      const double number = RowStream::Number(row, columns[2]);
      const auto group = expected.find({std::string(RowStream::TextOf(row, columns[0])), number});
      ASSERT_NE(group, expected.end()) << number - std::round(number);
      ASSERT_EQ(RowStream::Number(row, columns[4]), group->second);
      ASSERT_EQ(RowStream::TextOf(row, columns[1]), group->first.first);
      ASSERT_EQ(TextToNumber(RowStream::TextOf(row, columns[3])), number);
      ASSERT_LT(std::exchange(before, group->first), group->first);
    }
    EXPECT_EQ(count, expected.size());
    AskDrop(address, "MANY");
  }
}

// Depending on the ratio of steps to rows, rows are added to all steps directly, buffered, or assigned by
// group lookup. If steps without rows aren't requested, groups are always looked up.
TEST_P(AggregateTest, FindsAllStepsHoweverMany) {
  std::vector<double> number, day, few, some, many, x;
  for (int i = 0; i < 40'000; ++i) {
    const auto next = [&](int factor, int most) {
      return static_cast<double>(i * 7919LL * factor % 99'991 % most);
    };
    number.push_back(i);
    day.push_back(i % 50 == 7 ? kMissing : next(3, 300));
    few.push_back(i % 50 == 7 ? 3 : i % 60 == 9 ? kMissing : next(5, 3));  // 3 has no day
    some.push_back(next(7, 90));
    many.push_back(next(11, 400));
    x.push_back(i % 11 == 0 ? kMissing : next(13, 1000));
  }
  AddTable("T", {{U"i", number}, {U"day", day}, {U"few", few}, {U"some", some}, {U"many", many}, {U"x", x}});
  namespace a = aggregator;
  AggregateRequest sums{.items = {{U"x"}, {U"x", a::n}, {U"x", a::nMiss}}}, values = sums;
  values.items.push_back({U"x", a::q2});
  const auto expectSame = [&](AggregateRequest& query, const Text& key, double length) {
    AggregateParms& steps = query.Every(U"day", {}).steps;
    steps.binStart = 0;
    steps.binEnd = length;
    steps.aggregateFlags = 0;
    std::vector<std::string> all = Ask(query, {key});
    const std::size_t count = all.size();
    std::erase_if(all, [](const std::string& line) { return line.find(" 0 . 0") != line.npos; });
    steps.aggregateFlags = AggregateParms::kNoFilling;
    EXPECT_TRUE(all == Ask(query, {key})) << count;
    return count;
  };
  for (AggregateRequest* const query : {&sums, &values}) {
    EXPECT_EQ(expectSame(*query, U"few", 10), 3 * 30u);
    EXPECT_EQ(expectSame(*query, U"some", 10), 90 * 30u);
    EXPECT_EQ(expectSame(*query, U"many", 1), 400 * 299u);
    where = U"i > 30000";  // excludes most chunks of the table
    EXPECT_EQ(expectSame(*query, U"few", 10), 3 * 30u);
    where.clear();
  }
}

// Among rows with the same time, the first or the last one in the table counts, wherever it is stored. The
// number of groups determines the algorithm.
TEST_P(AggregateTest, TakesFirstAndLastRowsInTheOrderOfTheTable) {
  constexpr int kRows = 120'000;
  std::mt19937 random(11);
  std::vector<double> at, few, some, many, x;
  std::vector<std::string> who;
  for (int i = 0; i < kRows; ++i) {
    at.push_back(random() % 20 == 0 ? kMissing : 1e9 + static_cast<double>(random() % 3) / 4);
    few.push_back(random() % 7);
    some.push_back(random() % 6000);
    many.push_back(random() % 100'000);
    x.push_back(random() % 5 == 0 ? kMissing : random() % 1000);
    who.push_back(std::to_string(random() % 1000));
  }
  AddTable("T", {{U"at", at}, {U"few", few}, {U"some", some}, {U"many", many}, {U"x", x}, {U"who", {}, who}});
  RenameTemporary(address,
                  AskPartition(address, {.table = "T", .by = {.columns = {U"few"}, .order = {{U"x"}}}}),
                  "PARTS");
  AskDeleteRows(address, {"T", U"x = 3"}, DeleteMode::Purge);
  AskAppendTables(address, {"T", U"few < 2"}, std::array{std::string("PARTS")});
  namespace a = aggregator;
  AggregateRequest query{.items = {{U"x", a::firstNotEmpty}, {U"x", a::lastNotEmpty}, {U"x", a::last}},
                         .edge = U"at"};
  const AggregateRequest texts{.items = {{U"who", a::first}, {U"who", a::last}}, .edge = U"at"};
  for (const std::string table : {"T", "PARTS"}) {
    const QJTable rows =
        AskRows(address, {.rows = {table}, .columns = {U"at", U"few", U"some", U"many", U"x", U"who"}});
    ASSERT_GT(rows.Rows(), 100'000u);
    const auto columns = rows.Columns();
    for (const std::size_t key : {1, 2, 3}) {
      struct Found {
        double at = kMissing;
        std::size_t row = 0;
      };
      struct Group {
        Found firstNumber, lastNumber, first, last;
      };
      std::map<double, Group> expected;
      for (std::size_t row = 0; row < rows.Rows(); ++row) {
        const double time = columns[0].Numbers()[row];
        if (IsMissing(time)) continue;
        Group& group = expected[columns[key].Numbers()[row]];
        const auto take = [&](Found& first, Found& last) {
          if (IsMissing(first.at) || time < first.at) first = {time, row};
          if (IsMissing(last.at) || time >= last.at) last = {time, row};
        };
        take(group.first, group.last);
        if (!IsMissing(columns[4].Numbers()[row])) take(group.firstNumber, group.lastNumber);
      }
      Selection selected{.table = table, .by = {.columns = {columns[key].Name()}}};
      selected.by.flags2 = flag2::withoutPartitions;
      const QJTable numbers = AskAggregates(address, selected, query).at(0),
                    words = AskAggregates(address, selected, texts).at(0);
      std::size_t wrong = 0;
      for (std::size_t i = 0; i < numbers.Rows(); ++i) {
        const auto its = expected.find(*TextToNumber(numbers.Columns()[1].TextAt(i)));
        if (its == expected.end()) continue;  // without a time
        const auto& [firstNumber, lastNumber, first, last] = its->second;
        const auto numberOf = [&](const Found& found) {
          return IsMissing(found.at) ? kMissing : columns[4].Numbers()[found.row];
        };
        const auto isSame = [](double one, double other) { return CompareNumbers(one, other) == 0; };
        wrong += !isSame(numbers.Columns()[3].Numbers()[i], numberOf(firstNumber)) ||
                 !isSame(numbers.Columns()[4].Numbers()[i], numberOf(lastNumber)) ||
                 !isSame(numbers.Columns()[5].Numbers()[i], numberOf(last)) ||
                 words.Columns()[3].TextAt(i) != columns[5].TextAt(first.row) ||
                 words.Columns()[4].TextAt(i) != columns[5].TextAt(last.row);
      }
      EXPECT_EQ(wrong, 0u) << table << ' ' << key;
    }
  }
}

TEST_P(AggregateTest, KeepsTheSmallestOfSeveralLastValuesForOtherClients) {
  AddTable("T", {{U"day", {30, 31, 31, 31}}, {U"x", {900, 1500, 300, 1200}}});
  AggregateRequest query{.items = {{U"x", aggregator::last}}, .edge = U"day"};
  const Relay others = ForOtherClients(address);
  for (const Text interval : {U"", U"YEAR"}) {
    if (!interval.empty()) query.Every(U"day", interval);
    for (const auto& [server, expected] : {std::pair(address, 1200), std::pair(others.address, 300)}) {
      EXPECT_EQ(AskAggregates(server, {"T"}, query).at(0).Columns().back().Numbers()[0], expected);
    }
  }
}

}  // namespace
}  // namespace zolt
