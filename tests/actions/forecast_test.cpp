#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "actions/stats/wire.h"
#include "client/derived.h"
#include "client/forecasts.h"
#include "client/rows.h"
#include "request/action_codes.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

class ForecastActionTest : public ServiceTest {
 protected:
  // Adds two unsorted rows per month from January 1960 on; `x` grows by 2 a month in group 1 and falls in
  // group 2.
  void AddMonths(const std::string& name) const {
    constexpr int kFirstDays[] = {0, 31, 60, 91, 121, 152, 182, 213, 244, 274};
    std::vector<double> day, group, x;
    for (const int month : {3, 0, 9, 1, 8, 2, 7, 4, 6, 5}) {
      for (const double g : {1, 2}) {
        for (const int later : {20, 4}) {
          day.push_back(kFirstDays[month] + later);
          group.push_back(g);
          x.push_back((g == 1 ? 10 + 2 * month : 100 - 3 * month) + (later == 4 ? 1 : -1));
        }
      }
    }
    AddTable(name, {{U"day", day}, {U"g", group}, {U"x", x}});
  }
  static std::vector<long> Rounded(const std::vector<double>& values) {
    std::vector<long> rounded;
    for (const double value : values) rounded.push_back(IsMissing(value) ? -1 : std::lround(value));
    return rounded;
  }

  const ForecastRequest monthly{.columns = {U"x"}, .time = U"day", .format = U"MONYY7.", .ahead = 3};
};
INSTANTIATE_TEST_SUITE_P(Processes, ForecastActionTest, kProcesses);

TEST_P(ForecastActionTest, ForecastsMonths) {
  AddMonths("T");
  ForecastRequest wanted = monthly;
  wanted.flags = ForecastParms::kInformation;
  const std::vector<QJTable> tables = AskForecasts(address, {"T", U"g = 1"}, wanted);
  ASSERT_EQ(tables.size(), 2u);
  EXPECT_THAT(RowLines(tables[0]),
              ElementsAre("T x Mean day MONTH D 1 10 0 10 10 3 0 . 274 . . . . . . Level, trend"));
  EXPECT_EQ(tables[1].Name(), U"Forecast");
  EXPECT_THAT(Rounded(Numbers(tables[1], U"Date")),
              ElementsAre(4, 35, 64, 95, 125, 156, 186, 217, 248, 278, 309, 339, 370));
  EXPECT_THAT(Rounded(Numbers(tables[1], U"Actual")),
              ElementsAre(10, 12, 14, 16, 18, 20, 22, 24, 26, 28, -1, -1, -1));
  EXPECT_THAT(Rounded(Numbers(tables[1], U"Predict")),
              ElementsAre(10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30, 32, 34));

  wanted.flags = ForecastParms::kAheadOnly | ForecastParms::kTimeName;
  wanted.aggregators = {statistic::sum, statistic::n};  // more aggregators than columns
  wanted.tail = 5;
  const std::vector<QJTable> ahead = AskForecasts(address, {"T", U"g = 1"}, wanted);
  ASSERT_EQ(ahead.size(), 1u);
  EXPECT_THAT(Rounded(Numbers(ahead[0], U"day")), ElementsAre(309, 339, 370));
  EXPECT_THAT(AskForecasts(address, {"T", U"g = 3"}, wanted), testing::IsEmpty());
}

// Group 1 has a row every third day until day 60, and group 2 until day 90.
TEST_P(ForecastActionTest, CountsAreZeroInGaps) {
  std::vector<double> day, group;
  for (const double g : {1, 2}) {
    for (int i = 0; i <= 30 * (g + 1); i += 3) day.push_back(i), group.push_back(g);
  }
  AddTable("T", {{U"day", day}, {U"g", group}});
  ForecastRequest wanted{.columns = {U"g", U"g"},
                         .time = U"day",
                         .format = U"E8601DA10.",
                         .ahead = 1,
                         .aggregators = {statistic::n, statistic::sum}};
  const auto actual = [&](const ServerAddress& server, std::size_t column) {
    return Rounded(Numbers(AskForecasts(server, {"T", U"g = 1 or day > 84"}, wanted).at(column), U"Actual"));
  };
  const std::vector<long> counts = actual(address, 0), sums = actual(address, 1);
  ASSERT_EQ(counts.size(), 92u);
  EXPECT_THAT(std::span(counts).first(4), ElementsAre(1, 0, 0, 1));
  EXPECT_THAT(std::span(counts).last(8), ElementsAre(0, 0, 0, 1, 0, 0, 1, -1));
  EXPECT_THAT(std::span(sums).first(4), ElementsAre(1, -1, -1, 1));
  const Relay others = ForOtherClients(address);
  EXPECT_THAT(actual(others.address, 0), testing::Not(testing::Contains(0)));

  // Days remain days, however many are empty.
  wanted.flags = ForecastParms::kAheadOnly;
  wanted.aggregators.pop_back();
  wanted.columns.pop_back();
  const Selection rare{"T", U"mod(day, 30) = 0"};
  EXPECT_EQ(Numbers(AskForecasts(address, rare, wanted).at(0), U"Date"), std::vector{91.0});

  Selection rows{.table = "T"};
  rows.by.columns = {U"g"};
  RenameTemporary(address, AskPartition(address, rows), "GROUPS");
  const SavedForecasts saved = AskForecastTables(address, {"GROUPS"}, wanted);
  const QJTable ahead = AskRows(address, {.rows = {saved.tables.at(0)}, .order = {{U"g"}}});
  EXPECT_EQ(Numbers(ahead, U"_Date_"), (std::vector{91.0, 91.0}));  // both end with the table

  wanted.format = U"E8601DT19.";  // each second
  AddTable("FAR", {{U"day", {0, 86400 * 365}}, {U"g", {1, 1}}});
  EXPECT_EQ(StatusOfRequest([&] { AskForecasts(address, {"FAR"}, wanted); }), ZOLT_E_MEMORY_LIMIT);
}

TEST_P(ForecastActionTest, KeepsForecastsOfPartitions) {
  AddMonths("ROWS");
  Selection rows{.table = "ROWS"};
  rows.by.columns = {U"g"};
  RenameTemporary(address, AskPartition(address, rows), "T");
  ForecastRequest wanted = monthly;
  wanted.flags = ForecastParms::kInformation;
  const SavedForecasts saved = AskForecastTables(address, {"T"}, wanted);
  ASSERT_EQ(saved.tables.size(), 2u);
  EXPECT_EQ(saved.summary.Rows(), 3u);
  const QJTable information = AskRows(address, {.rows = {saved.tables[0]}, .columns = {U"g", U"_NStamps_"}});
  EXPECT_THAT(RowLines(information), testing::UnorderedElementsAre("1 10", "2 10"));
  const QJTable ahead =
      AskRows(address, {.rows = {saved.tables[1], U"_Date_ > 300"}, .order = {{U"g"}, {U"_Date_"}}});
  EXPECT_THAT(Rounded(Numbers(ahead, U"g")), ElementsAre(1, 1, 1, 2, 2, 2));
  EXPECT_THAT(Rounded(Numbers(ahead, U"_x_Mean_Predict_")), ElementsAre(30, 32, 34, 70, 67, 64));
}

// The last month of group 1 has hardly begun.
TEST_P(ForecastActionTest, TellsWhichLastValuesAreUnusual) {
  constexpr double kNovember = 305;
  std::vector<double> day, group, x;
  for (int month = 0; month < 11; ++month) {
    for (const double g : {1, 2}) {
      day.push_back(31 * month + 2);
      group.push_back(g);
      x.push_back(g == 1 && month == 10 ? 5 : 100 * g + std::cos(month * month * month));
    }
  }
  AddTable("ROWS", {{U"day", day}, {U"g", group}, {U"x", x}});
  ForecastRequest wanted = monthly;
  wanted.flags = ForecastParms::kInformation | ForecastParms::kAheadOnly;
  std::vector<double> alone;
  for (const auto& [where, time] : {std::pair(U"g = 1", kNovember), {U"g = 2", kMissing}}) {
    const std::vector<QJTable> tables = AskForecasts(address, {"ROWS", where}, wanted);
    const double found = Numbers(tables.at(0), U"UnusualTime").at(0);
    EXPECT_TRUE(found == time || (IsMissing(found) && IsMissing(time))) << found;
    std::ranges::copy(Numbers(tables.at(1), U"Predict"), std::back_inserter(alone));
  }
  EXPECT_NEAR(alone.front(), 100, 2);

  Selection rows{.table = "ROWS"};
  rows.by.columns = {U"g"};
  RenameTemporary(address, AskPartition(address, rows), "T");
  const SavedForecasts saved = AskForecastTables(address, {"T"}, wanted);
  const QJTable information =
      AskRows(address, {.rows = {saved.tables.at(0)}, .columns = {U"g", U"_UnusualTime_"}});
  EXPECT_THAT(RowLines(information), testing::UnorderedElementsAre("1 305", "2 ."));
  const QJTable ahead = AskRows(address, {.rows = {saved.tables.at(1)}, .order = {{U"g"}, {U"_Date_"}}});
  EXPECT_EQ(Numbers(ahead, U"_x_Mean_Predict_"), alone);

  const Relay others = ForOtherClients(address);
  const QJTable known = AskForecasts(others.address, {"ROWS", U"g = 1"}, wanted).at(0);
  EXPECT_THAT(RowLines(known), ElementsAre("ROWS x Mean day MONTH D 1 11 0 11 11 3 0 Level"));
  const SavedForecasts ofOthers = AskForecastTables(others.address, {"T"}, wanted);
  EXPECT_EQ(AskRows(address, {.rows = {ofOthers.tables.at(0)}}).Columns().size() + 8,
            AskRows(address, {.rows = {saved.tables.at(0)}}).Columns().size());
}

// The clock of group 2 was reset for a row, and that of group 3 was wrong from the beginning.
TEST_P(ForecastActionTest, GroupsWithWrongClocksDontAffectOthers) {
  constexpr double kStray = 3;
  std::vector<double> time{kStray}, group{2}, x{50};
  for (int hour = 0; hour < 72; ++hour) {
    for (const double g : {1, 2, 3}) {
      time.push_back((g == 3 ? 1e8 : 1e9) + 3600 * hour + g);
      group.push_back(g);
      x.push_back(100 * g + hour % 24 + std::cos(hour * hour));
    }
  }
  AddTable("ROWS", {{U"time", time}, {U"g", group}, {U"x", x}});
  const ForecastRequest wanted{.columns = {U"x"},
                               .time = U"time",
                               .format = U"E8601DT13.",
                               .ahead = 24,
                               .flags = ForecastParms::kInformation | ForecastParms::kAheadOnly};
  const auto forecast = [&](TextView where) {
    Selection rows{"ROWS", Text(where)};
    rows.by.columns = {U"g"};
    return AskForecastTables(address, {AskPartition(address, rows)}, wanted).tables;
  };
  const auto predicted = [&](const std::string& table) {
    return RowLines(AskRows(address, {.rows = {table}, .order = {{U"g"}, {U"_Date_"}}}));
  };
  const std::vector<std::string> all = forecast(U"");
  const QJTable information =
      AskRows(address, {.rows = {all.at(0)}, .columns = {U"g", U"_Interval_", U"_StrayTime_"}});
  EXPECT_THAT(RowLines(information), testing::UnorderedElementsAre("1 HOUR .", "2 HOUR 3", "3 HOUR ."));
  std::vector<std::string> alone;
  for (const TextView where : {U"g = 1", U"g = 2 and time > 3", U"g = 3"}) {
    std::ranges::copy(predicted(forecast(where).at(1)), std::back_inserter(alone));
  }
  EXPECT_EQ(predicted(all.at(1)), alone);
}

// All rows together have steps of 6 seconds or minutes.
TEST_P(ForecastActionTest, GroupsMayHaveRowsAtOtherTimes) {
  for (const auto& [step, table, interval] : {std::tuple(6, "SECONDS", "MINUTE"), {360, "MINUTES", "HOUR"}}) {
    std::vector<double> time, group, x;
    for (int i = 0; i < 200; ++i) {
      time.push_back(1e9 + step * i);
      group.push_back(i % 10);
      x.push_back(i * i % 7);
    }
    AddTable(table, {{U"time", time}, {U"g", group}, {U"x", x}});
    Selection rows{table};
    rows.by.columns = {U"g"};
    const ForecastRequest wanted{
        .columns = {U"x"}, .time = U"time", .format = U"E8601DT19.", .flags = ForecastParms::kInformation};
    const std::string information =
        AskForecastTables(address, {AskPartition(address, rows)}, wanted).tables.at(0);
    EXPECT_EQ(RowLines(AskRows(address, {.rows = {information}, .columns = {U"_Interval_"}})),
              std::vector<std::string>(10, interval));
  }
}

TEST_P(ForecastActionTest, GroupsMayHaveLongerSteps) {
  std::vector<double> time, group, x;
  const auto add = [&](double g, double step, std::initializer_list<int> steps) {
    for (const int i : steps) {
      time.push_back(1e9 + step * i);
      group.push_back(g);
      x.push_back(i * i % 7);
    }
  };
  add(1, 3600, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9});
  add(2, 86400, {0, 1, 2, 3, 4, 5});
  add(3, 3600, {1, 3, 13, 15, 41, 43});  // only some of the hours
  add(4, 3 * 3600, {0, 1, 2, 3, 4, 5});
  add(5, 5 * 3600, {0, 1, 2, 3, 4, 5});  // alone, these steps have no season
  add(6, 36 * 3600, {0, 1, 2, 3});
  add(7, 86400, {0, 2});
  add(8, 86400, {3});
  AddTable("SENSORS", {{U"time", time}, {U"g", group}, {U"x", x}});
  Selection rows{"SENSORS"};
  rows.by.columns = {U"g"};
  const auto intervals = [&](TextView format) {
    const ForecastRequest wanted{
        .columns = {U"x"}, .time = U"time", .format = Text(format), .flags = ForecastParms::kInformation};
    const std::string information =
        AskForecastTables(address, {AskPartition(address, rows)}, wanted).tables.at(0);
    return RowLines(AskRows(address, {.rows = {information}, .columns = {U"g", U"_Interval_"}}));
  };
  EXPECT_THAT(intervals(U"E8601DT19."), testing::UnorderedElementsAre("1 HOUR", "2 DAY", "3 HOUR", "4 HOUR3",
                                                                      "5 HOUR", "6 OBS", "7 HOUR", "8 HOUR"));
  EXPECT_THAT(intervals(U"E8601DT13."), testing::Each(testing::EndsWith(" HOUR")));
}

TEST_P(ForecastActionTest, UsesCovariates) {
  std::vector<double> year, price, units;
  for (int i = 0; i < 30; ++i) {
    year.push_back(1990 + i);
    price.push_back(i * 7 % 11);
    units.push_back(100 - 3 * price.back() + 0.1 * (i * i % 5));
  }
  units.back() = kMissing;  // although the price of that year is known
  AddTable("T", {{U"year", year}, {U"price", price}, {U"units", units}});
  const std::vector<QJTable> tables =
      AskForecasts(address, {"T"}, {.time = U"year", .ahead = 2, .roles = {1, 0}});
  ASSERT_EQ(tables.size(), 2u);
  EXPECT_EQ(tables[1].Name(), U"ForecastXVars");
  const std::vector<double> prices = Numbers(tables[1], U"price"), expected = Numbers(tables[0], U"Predict");
  EXPECT_EQ(prices[29], price.back());
  EXPECT_NEAR(prices[31], 5, 2);  // forecast as a separate series
  EXPECT_EQ(Numbers(tables[1], U"Date")[31], 2021);
  for (const std::size_t i : {29, 31}) EXPECT_NEAR(expected[i], 100 - 3 * prices[i], 1);
  // The future covariate adds to the uncertainty.
  const std::vector<double> upper = Numbers(tables[0], U"Upper");
  EXPECT_LT(upper[29] - expected[29], 1);
  EXPECT_GT(upper[31] - expected[31], 15);
}

TEST_P(ForecastActionTest, ForecastsSeriesOfTheClient) {
  std::vector<std::vector<double>> blocks(2);
  for (int i = 0; i < 10; ++i) {
    const double x = i == 6 ? HUGE_VAL : 10 + 2 * i;  // can't be used for forecasting
    for (const double value : {2001.0 + i, x, 5.0}) blocks[i > 3].push_back(value);
  }
  const ForecastRequest wanted{
      .columns = {U"x", U"y"}, .time = U"year", .ahead = 2, .flags = ForecastParms::kInformation};
  const std::vector<QJTable> tables = AskForecasts(address, wanted, blocks);
  ASSERT_EQ(tables.size(), 4u);
  EXPECT_EQ(tables[0].Name(), U"ForecastInfo");
  EXPECT_THAT(RowLines(tables[0]), ElementsAre(testing::HasSubstr("x None year")));
  EXPECT_THAT(Rounded(Numbers(tables[1], U"Date")),
              ElementsAre(2001, 2002, 2003, 2004, 2005, 2006, 2007, 2008, 2009, 2010, 2011, 2012));
  EXPECT_THAT(Rounded(Numbers(tables[1], U"Predict")),
              ElementsAre(10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30, 32));
  EXPECT_THAT(Numbers(tables[3], U"Predict"), testing::Each(testing::DoubleNear(5, 1e-6)));

  EXPECT_THAT(AskForecasts(address, wanted, {}), testing::IsEmpty());
  const std::vector<std::vector<double>> backwards{{2002, 1, 1, 2001, 1, 1}};
  EXPECT_EQ(StatusOfRequest([&] { AskForecasts(address, wanted, backwards); }), ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(StatusOfRequest([&] { AskForecasts(address, Selection(), monthly); }), ZOLT_E_FCST_NOTHING_NAMED);
  ExpectService();
}

TEST_P(ForecastActionTest, UsesCompanionsOfCovariates) {
  std::vector<double> rows;
  for (int i = 0; i < 30; ++i) {
    const double price = i * 7 % 11;
    rows.insert(rows.end(), {1990. + i, 100 - 3 * price + 0.1 * (i * i % 5), double(i * i % 7), price});
  }
  ForecastRequest wanted{.columns = {U"units", U"shop"}, .time = U"year", .ahead = 1, .roles = {0, 2}};
  XVarRecord companion{};
  FillField(companion.variable, U"Shop");
  FillField(companion.companion, U"price");
  wanted.companions = {companion};
  const std::vector<QJTable> tables = AskForecasts(address, wanted, {&rows, 1});
  ASSERT_EQ(tables.size(), 2u);
  EXPECT_NEAR(Numbers(tables[0], U"Predict")[30], 100 - 3 * Numbers(tables[1], U"price")[30], 1);
  EXPECT_EQ(Numbers(tables[1], U"price")[29], rows.back());

  wanted.roles = {};
  wanted.flags |= ForecastParms::kCompanions;
  wanted.companions.clear();
  const std::vector<std::vector<double>> alone{{2001, 1, 1, 2002, 2, 2}};
  EXPECT_EQ(AskForecasts(address, wanted, alone).size(), 2u);

  wanted.companions = {companion};
  wanted.roles = {0, 1};  // without companion
  EXPECT_EQ(StatusOfRequest([&] { AskForecasts(address, wanted, {&rows, 1}); }), ZOLT_E_INVALID_OPTION);
  ExpectService();
}

TEST_P(ForecastActionTest, HandlesClientsThatDisconnectWhileSendingRows) {
  for (const std::size_t sent : {0, 13, 200}) {
    ForecastParms parameters{};
    parameters.forecastFlags = ForecastParms::kClientSeries;
    FillField(parameters.timeVar, U"year");
    Connection connection(address);
    zolt::Ask(connection, action::forecast, {});
    WriteWithNames(connection, parameters, std::vector<Text>{U"x"});
    connection.Expect();
    connection.Write(std::int32_t{100});
    connection.Expect();
    const std::vector<double> part(sent);
    connection.Write(std::as_bytes(std::span(part)));
  }
  ExpectService();
}

TEST_P(ForecastActionTest, RefusesInvalidParameters) {
  AddMonths("T");
  const auto fails = [&](ForecastRequest wanted, Status status) {
    EXPECT_EQ(StatusOfRequest([&] { AskForecasts(address, {"T"}, wanted); }), status);
  };
  ForecastRequest wanted = monthly;
  wanted.time = {};
  fails(wanted, ZOLT_E_FCST_TIME_MISSING);
  wanted = monthly;
  wanted.aggregators = {2};
  fails(wanted, ZOLT_E_UNKNOWN_STATISTIC);
  wanted.aggregators = {statistic::sum, 2};
  fails(wanted, ZOLT_E_UNKNOWN_STATISTIC);
  wanted = monthly;
  wanted.roles = {0, 1};
  fails(wanted, ZOLT_E_INVALID_OPTION);
  wanted.roles = {1};
  fails(wanted, ZOLT_E_VAR_NAME_MISSING);
  wanted = monthly;
  wanted.ahead = std::numeric_limits<std::int32_t>::max();
  fails(wanted, ZOLT_E_NO_MEMORY);
  ExpectService();
}

}  // namespace
}  // namespace zolt
