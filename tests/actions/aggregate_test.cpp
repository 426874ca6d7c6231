#include "client/aggregates.h"

#include <gmock/gmock.h>

#include <cmath>

#include "client/rows.h"
#include "host/api/calendar.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

class AggregateTest : public ServiceTest {
 protected:
  // The rows of a result as "interval value ...", from the columns behind "Table", without the name of the
  // column.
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
  std::vector<std::string> Ask(const AggregationQuestion& question, const std::vector<Text>& by = {}) {
    Selection rows{.table = "T"};
    rows.by.columns = by;
    std::vector<std::string> lines;
    for (const QJTable& table : AskAggregates(address, rows, question)) {
      for (std::string& line : Lines(table)) lines.push_back(std::move(line));
    }
    return lines;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, AggregateTest, kProcesses);

TEST_P(AggregateTest, TellsWhatOneGroupHas) {
  AddTable("T", {{U"x", {9, 4, 12, 4, 2, 7, 5}}});
  namespace a = aggregator;
  AggregationQuestion question;
  for (const std::uint32_t each : {a::mean, a::css, a::var, a::stdErr, a::cv, a::t, a::prT, a::skewness,
                                   a::kurtosis, a::q1, a::q2, a::q3, a::mode, a::nDistinct}) {
    question.items.push_back({U"x", each});
  }
  question.items.push_back({.column = U"x", .aggregator = a::above, .threshold = 4.5});
  const std::vector<QJTable> tables = AskAggregates(address, {"T"}, question);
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

TEST_P(AggregateTest, GivesEveryGroupEveryMonth) {
  // January, March and April 1960.
  AddTable("T", {{U"day", {0, 30, 61, 100, 5}}, {U"g", {1, 1, 1, 1, 2}}, {U"x", {1, 2, 4, 8, 16}}});
  AggregationQuestion question{.items = {{U"x"}, {U"x", aggregator::n}}};
  question.Every(U"day", U"MONTH");
  EXPECT_THAT(Ask(question), ElementsAre("0 3 19", "31 0 .", "60 1 4", "91 1 8"));
  EXPECT_THAT(Ask(question, {U"g"}), ElementsAre("1 0 2 3", "1 31 0 .", "1 60 1 4", "1 91 1 8", "2 0 1 16",
                                                 "2 31 0 .", "2 60 0 .", "2 91 0 ."));
  question.steps.aggregateFlags = AggregateParms::kNoFilling;
  EXPECT_THAT(Ask(question, {U"g"}), ElementsAre("1 0 2 3", "1 60 1 4", "1 91 1 8", "2 0 1 16"));
}

TEST_P(AggregateTest, MergesMonthsInWindows) {
  AddTable("T", {{U"day", {3, 40, 95}}, {U"x", {10, 20, 40}}});
  AggregationQuestion question{.items = {{U"x"}}};
  question.Every(U"day", U"MONTH", U"QUARTER");
  EXPECT_THAT(Ask(question), ElementsAre("0 .", "31 .", "60 30", "91 60"));
  question.steps.aggregateFlags = AggregateParms::kWindowToDate;
  EXPECT_THAT(Ask(question), ElementsAre("0 10", "31 30", "60 30", "91 40"));
}

TEST_P(AggregateTest, MakesATable) {
  AddTable("T", {{U"day", {0, 30, 61, 5}}, {U"g", {1, 1, 1, 2}}, {U"x", {1, 2, 4, 16}}});
  AggregationQuestion question{.items = {{U"x"}, {U"x", aggregator::mean}, {U"x", aggregator::q2}},
                               .smallest = {U"x"}};
  question.Every(U"day", U"MONTH");
  FillField(question.steps.idFormatName, U"MONYY7.");
  Selection rows{.table = "T"};
  rows.by.columns = {U"g"};
  const std::string made = AskAggregateTable(address, rows, question);
  std::vector<std::string> lines = RowLines(AskRows(address, {.rows = {made}}));
  std::ranges::sort(lines);
  for (std::string& line : lines) line.erase(1, line.find_last_of(' ', line.find("1960")) - 1);
  EXPECT_THAT(lines, ElementsAre("1 JAN1960 3 1.5 1.5 1", "1 FEB1960 . . . .", "1 MAR1960 4 4 4 4",
                                 "2 JAN1960 16 16 16 16", "2 FEB1960 . . . .", "2 MAR1960 . . . ."));
  EXPECT_EQ(AskAggregateTable(address, {"T"}, {}), "");  // there are no groups
}

}  // namespace
}  // namespace zolt
