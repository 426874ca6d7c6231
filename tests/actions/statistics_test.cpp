#include "client/statistics.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <random>

#include "client/columns.h"
#include "engines/values/min_max.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/request_state.h"
#include "scan/missing_value_filter.h"
#include "tests/actions/actions_fixture.h"
#include "tests/numeric/nist_univariate.h"
#include "tests/relay.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using StatisticsTest = ServiceTest;
using StatisticsInProcess = ActionsTest;
INSTANTIATE_TEST_SUITE_P(Processes, StatisticsTest, kProcesses);
using testing::ElementsAre;

constexpr double QJPLIM_VARINFO::*kStatistics[] = {
    &QJPLIM_VARINFO::min, &QJPLIM_VARINFO::max,    &QJPLIM_VARINFO::mean, &QJPLIM_VARINFO::sum,
    &QJPLIM_VARINFO::std, &QJPLIM_VARINFO::stdErr, &QJPLIM_VARINFO::var,  &QJPLIM_VARINFO::uss,
    &QJPLIM_VARINFO::css, &QJPLIM_VARINFO::cv,     &QJPLIM_VARINFO::t,    &QJPLIM_VARINFO::prT,
};

TEST_P(StatisticsTest, SummarizesNumericColumns) {
  AddTable("T", {{U"a", {1, 2, kMissing, 3, 4}}, {U"b", {5, 5, 5, 5, 5}}});
  const auto found = AskSummary(address, {"t"});
  ASSERT_EQ(found.size(), 2u);
  const QJPLIM_VARINFO& a = found[0];
  EXPECT_EQ(FieldText(a.name), U"a");
  EXPECT_EQ(a.nameLength, 1);
  EXPECT_EQ(a.n, 4);
  EXPECT_EQ(a.nMiss, 1);
  const double expected[] = {1,        4,  2.5, 10,       1.290994, 0.645497,
                             1.666667, 30, 5,   51.63978, 3.872983, 0.030466};
  for (std::size_t i = 0; i < std::size(expected); ++i) EXPECT_NEAR(a.*kStatistics[i], expected[i], 1e-5);
  EXPECT_EQ(FieldText(found[1].name), U"b");
  EXPECT_EQ(found[1].std, 0);
}

// Which zero is found first depends on the distribution of rows.
TEST_P(StatisticsTest, TreatsBothZerosAsEqual) {
  AddTable("T", {{U"a", {-0.0, 0, 0, 0, 1}}, {U"b", {0, -0.0, -0.0, -0.0, 1}}, {U"c", {-0.0, 0, 0, 0, -1}}});
  const auto found = AskSummary(address, {"T"});
  for (const double end : {found.at(0).min, found.at(1).min, found.at(2).max}) {
    EXPECT_TRUE(end == 0 && !std::signbit(end));
  }
}

TEST_P(StatisticsTest, MatchesCertifiedValues) {
  for (const nist::DataSet& set : nist::kUnivariate) {
    AddTable(set.name, {{U"y", set.values}});
    const QJPLIM_VARINFO found = AskSummary(address, {set.name}).at(0);
    EXPECT_NEAR(found.mean, set.mean, std::abs(set.mean) * 1e-14) << set.name;
    EXPECT_NEAR(found.std, set.std, set.std * std::pow(10, -set.stdDigits)) << set.name;
  }
}

TEST_F(StatisticsInProcess, AreTheSameWithAnyNumberOfThreads) {
  std::mt19937_64 random;
  std::normal_distribution normal(1e6, 1.0);
  std::vector<double> values(100'000);
  for (double& value : values) value = normal(random);
  std::vector<QJPLIM_VARINFO> found;
  for (const int threads : {1, 3, 8}) {
    UseThreads(threads);
    AddTable("T", {{U"x", values}});
    found.push_back(AskSummary(address, {"T"}).at(0));
    EXPECT_EQ(std::memcmp(&found.back(), &found.front(), sizeof(QJPLIM_VARINFO)), 0);
  }
}

TEST_P(StatisticsTest, IncludesAllVisibleRows) {
  constexpr double no = kMissing;
  AddTable("T", {{U"x", {1, 2, 3, 4, 5, 6}}, {U"nothing", {no, no, no, no, no, no}}});
  AddTable("EMPTY", {{U"x", {}}});
  const struct {
    Selection rows;
    double n, sum;
  } cases[] = {{{"T"}, 6, 21},
               {{"T", U"x > 3"}, 3, 15},
               {{"T", U"x > 9"}, 0, no},
               {{"EMPTY"}, 0, no},
               {{"T", U"kind = ' '"}, 6, 21}};
  const auto expect = [&](const Selection& rows, double n, double sum) {
    EXPECT_EQ(AskNumRows(address, rows), n);
    const QJPLIM_VARINFO found = AskSummary(address, rows).at(0);
    EXPECT_EQ(found.n, n);
    EXPECT_EQ(found.nMiss, 0);
    EXPECT_EQ(CompareNumbers(found.sum, sum), 0) << found.sum;
  };
  for (const auto& [rows, n, sum] : cases) expect(rows, n, sum);

  const QJPLIM_VARINFO nothing = AskSummary(address, {"T"}).at(1);
  EXPECT_EQ(nothing.n, 0);
  EXPECT_EQ(nothing.nMiss, 6);
  for (const auto statistic : kStatistics)
    EXPECT_EQ(std::bit_cast<std::uint64_t>(nothing.*statistic), kMissingBits);
}

TEST_F(StatisticsInProcess, SkipDeletedRows) {
  AddTable("T", {{U"x", {1, 2, 3, 4, 5, 6}}});
  Delete("T", {4});
  EXPECT_EQ(AskNumRows(address, {"T"}), 5);
  EXPECT_EQ(AskSummary(address, {"T"}).at(0).sum, 16);
  EXPECT_EQ(AskNumRows(address, {"T", U"x > 3"}), 2);
  EXPECT_EQ(AskSummary(address, {"T", U"x > 3"}).at(0).sum, 10);
}

TEST_F(StatisticsInProcess, FindRangesOfColumns) {
  const double least = std::numeric_limits<double>::lowest(), most = std::numeric_limits<double>::max();
  AddTable("T",
           {{U"x", {5, -2, kMissing, 9}}, {U"y", {1, 2, 3, kMissing}}, {U"none", std::vector(4, kMissing)}});
  ClientLink noClient(nullptr, instance->end);
  RequestContext ccx(*instance, noClient);
  ASSERT_TRUE(instance->Data<LoadedTables>().list.Find("T", MutableStateOf(ccx).visible.table).Ok());
  MutableStateOf(ccx).visible.file = ccx.visible.table->file;
  const qjVarList& columns = *ccx.visible.table->columns;
  const auto expect = [&](std::initializer_list<std::size_t> chosen, bool areComplete,
                          const std::vector<std::array<double, 3>>& expected) {
    std::vector<const qjVar*> asked;
    for (const std::size_t column : chosen) asked.push_back(&columns[column]);
    VisibleTable rows = ccx.visible;
    if (areComplete) rows.clause = WithoutMissing(nullptr, PlacesOf(asked), ValuesIn::AllColumns);
    std::vector<SummaryStats> ranges;
    ASSERT_TRUE(GetMinMax(ccx, rows, asked, ranges).Ok());
    for (std::size_t i = 0; i < expected.size(); ++i) {
      EXPECT_EQ((std::array{ranges[i].min, ranges[i].max, ranges[i].n}), expected[i]) << i;
    }
  };
  const std::array<double, 3> nothing{most, least, 0}, fourTexts{most, least, 4};
  expect({0, 1, 2, 3}, false, {fourTexts, {-2, 9, 3}, {1, 3, 3}, nothing});
  expect({1, 2}, true, {{-2, 5, 2}, {1, 2, 2}});
  expect({0, 1}, true, {nothing, nothing});  // the texts are empty
}

TEST_P(StatisticsTest, CountsTwelveBins) {
  std::vector<double> values;
  for (int i = 0; i <= 24; ++i) values.push_back(i);
  AddTable(
      "T",
      {{U"x", values}, {U"same", std::vector<double>(25, 7)}, {U"none", std::vector<double>(25, kMissing)}});
  const auto found = AskTwelveBins(address, {"T"});
  ASSERT_EQ(found.size(), 3u);
  EXPECT_EQ(found[0].binStart, 0);
  EXPECT_EQ(found[0].binWidth, 2);
  EXPECT_THAT(found[0].binCounts, ElementsAre(2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 3));
  EXPECT_EQ(found[1].binStart, 7);
  EXPECT_THAT(found[1].binCounts, ElementsAre(25, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_TRUE(IsMissing(found[2].binStart));
  EXPECT_THAT(found[2].binCounts, testing::Each(0));

  // With explicit bounds, in any order; missing ones are taken from the values.
  const double from[] = {36, kMissing}, to[] = {12, 31};
  const auto chosen = AskTwelveBins(address, {"T"}, {}, from, to);
  EXPECT_EQ(chosen[0].binStart, 12);
  EXPECT_EQ(chosen[0].binWidth, 2);
  EXPECT_EQ(chosen[0].binCounts[11], 0);
  EXPECT_EQ(chosen[1].binStart, 7);
  EXPECT_EQ(chosen[1].binWidth, 2);

  // Sending a bound implies that bins are requested.
  Connection connection(address);
  connection.Write(MakeHeader(action::summary, "T"));
  connection.Authenticate();
  QJPLIM_SUMMARY_PARMS parameters{};
  parameters.max12binCount = 1;
  connection.Write(parameters);
  connection.Write(36.0);
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 3);
  EXPECT_EQ(connection.Read<QJPLIM_VARINFO_12BIN>().binWidth, 3);
}

TEST_P(StatisticsTest, RefusesInvalidParameters) {
  AddTable("T", {{U"x", {1}}});
  const auto expectFailure = [](const auto& ask, Status status) {
    try {
      ask();
      ADD_FAILURE() << "The request has succeeded.";
    } catch (const RequestFailed& failure) {
      EXPECT_EQ(failure.reply.status, status) << failure.what();
    }
  };
  const Text unknown[] = {U"x", U"y"}, text[] = {U"kind"};
  expectFailure([&] { AskSummary(address, {"T"}, unknown); }, ZOLT_E_VAR_NOT_FOUND);
  expectFailure([&] { AskSummary(address, {"T"}, text); }, ZOLT_E_VAR_NOT_NUMERIC);
  expectFailure([&] { AskSummary(address, {"T", U"x >"}); }, ZOLT_E_WHERE_INVALID);
  expectFailure([&] { AskSummary(address, {"T", U"x > 1 and y = 2"}); }, ZOLT_E_WHERE_UNKNOWN_VAR);
  const Relay others = ForOtherClients(address);
  expectFailure([&] { AskSummary(others.address, {"T", U"x > 1 and y = 2"}); }, ZOLT_E_WHERE_INVALID);
  expectFailure([&] { AskSummary(address, {"NONE"}); }, ZOLT_E_TABLE_NOT_FOUND);
}

// After a failure the reply must still have the format that the client expects.
TEST_P(StatisticsTest, CompletesFailedReplies) {
  AddTable("T", {{U"x", {1}}});
  const auto ask = [&](std::int32_t action, auto nothing) {
    QJPLIM_ACTION header = MakeHeader(action, "T");
    FillField(header.firstColumn, U"no such column");
    Connection connection(address);
    connection.Write(header);
    connection.Authenticate();
    QJPLIM_SUMMARY_PARMS parameters{};
    parameters.varNameChars = -1;
    if (action == 8) connection.Write(parameters);
    EXPECT_TRUE(connection.ReadStatus().status.Failed());
    EXPECT_EQ(connection.Read<decltype(nothing)>(), nothing);
  };
  ask(8, std::int32_t{0});
  ask(13, std::int32_t{0});
}

// Clients that request groups get the names of their columns first.
TEST_P(StatisticsTest, SendsNothingWithoutColumnsOfGroups) {
  AddTable("T", {{U"x", {1, 2, 3}}});
  QJPLIM_ACTION header = MakeHeader(action::summary, "T");
  header.flags2 |= flag2::groupBySpecification;
  Connection connection(address);
  connection.Write(header);
  connection.Write(GroupBySpec{});
  connection.Authenticate();
  connection.Write(QJPLIM_SUMMARY_PARMS{});
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 0);  // names
  EXPECT_EQ(connection.Read<std::int32_t>(), 0);  // records
  EXPECT_THROW(connection.Read<char>(), ConnectionLost);
}

// Statistics of all rows could be mistaken for those of a group.
TEST_P(StatisticsTest, RefusesToAnswerByGroup) {
  AddTable("T", {{U"x", {1, 2, 3}}});
  const std::string groups = "GROUPS";
  const struct {
    std::uint32_t flags2;
    bool wantsBins;
    Status status;
  } cases[] = {
      {0, false, ZOLT_E_TABLE_NOT_FOUND},  // the table of groups isn't among the request's tables
      {0, true, ZOLT_E_TWELVE_BINS_BY_GROUP},
      {flag2::resultAsTable, true, ZOLT_E_NO_RESULT_TO_TABLE},
  };
  for (const auto& [flags2, wantsBins, status] : cases) {
    QJPLIM_ACTION header = MakeHeader(action::summary, "T");
    header.flags2 |= flag2::groupBySpecification | flags2;
    GroupBySpec specification{};
    specification.tableNameLength = static_cast<std::int32_t>(groups.size());
    QJPLIM_SUMMARY_PARMS parameters{};
    if (wantsBins) parameters.summaryFlags = parameters.kTwelveBins;
    Connection connection(address);
    connection.Write(header);
    connection.Write(specification);
    connection.Write(std::as_bytes(std::span(groups)));
    connection.Authenticate();
    connection.Write(parameters);
    EXPECT_EQ(connection.ReadStatus().status, status);
  }
}

// Without groups the order has no effect, but it is still validated.
TEST_P(StatisticsTest, RefusesUnknownOrders) {
  AddTable("T", {{U"x", {1, 2, 3}}, {U"y", {1, 2, 3}}});
  const struct {
    TextView column;
    std::int32_t aggregator;
    Status status;
  } cases[] = {
      {U"X", 0, {}},
      {U"y", 0x20000, {}},
      {U"x", 2, ZOLT_E_UNKNOWN_STATISTIC},  // missing values
      {U"x", 0x18, ZOLT_E_UNKNOWN_STATISTIC},
      {U"x", std::numeric_limits<std::int32_t>::min(), ZOLT_E_UNKNOWN_STATISTIC},
      {U"z", 1, ZOLT_E_ORDER_BY_NAME},
  };
  for (const auto& [column, aggregator, status] : cases) {
    QJPLIM_ACTION header = MakeHeader(action::summary, "T");
    header.flags |= flag::orderBy;
    Connection connection(address);
    connection.Write(header);
    connection.Write(std::array{1, 1});
    connection.WriteText(column);
    connection.Write(std::int8_t{0});
    connection.Write(aggregator);
    connection.Authenticate();
    connection.Write(QJPLIM_SUMMARY_PARMS{});
    EXPECT_EQ(connection.ReadStatus().status, status) << aggregator;
    EXPECT_EQ(connection.Read<std::int32_t>(), status.Ok() ? 2 : 0);
  }
}

TEST_P(StatisticsTest, DescribesColumns) {
  AddTable("T", {{U"x", {}}, {U"y", {}}});
  const auto found = AskColumnInfo(address, "T");
  ASSERT_EQ(found.size(), 3u);
  EXPECT_EQ(FieldText(found[0].record.name), U"kind");
  EXPECT_EQ(found[0].record.type, QJPLIM_COLINFO::kCharacter);
  EXPECT_EQ(found[0].record.length, 3);
  EXPECT_EQ(FieldText(found[2].record.name), U"y");
  EXPECT_EQ(found[2].record.type, QJPLIM_COLINFO::kNumeric);
  EXPECT_EQ(found[2].record.offset, 16);

  QJPLIM_ACTION header = MakeHeader(action::columnInfo, "T");
  FillField(header.firstColumn, U"Y");
  Connection connection(address);
  connection.Write(header);
  connection.Authenticate();
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 1);
  EXPECT_EQ(FieldText(connection.Read<QJPLIM_COLINFO>().name), U"y");
}

}  // namespace
}  // namespace zolt
