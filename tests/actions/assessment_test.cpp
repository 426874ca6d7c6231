// Summaries for several groupings at once, and assessment of predictions.
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>
#include <random>

#include "client/columns.h"
#include "client/models.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

using AssessmentTest = ServiceTest;
INSTANTIATE_TEST_SUITE_P(Processes, AssessmentTest, kProcesses);

TEST_P(AssessmentTest, GroupingsHaveTheSameResultsAsSeparateRequests) {
  std::mt19937 random(3);
  std::vector<double> a, b, x;
  for (int i = 0; i < 5000; ++i) {
    a.push_back(random() % 20 ? random() % 7 : kMissing);
    b.push_back(random() % 40);
    x.push_back(random() % 9 ? static_cast<double>(random() % 1000) / 8 : kMissing);
  }
  AddTable("T", {{U"a", a}, {U"b", b}, {U"x", x}});
  const Text columns[] = {U"x", U"b"};
  const GroupingSet sets[] = {{{U"a"}, {}, U"x > 20 or b = 3"}, {{U"b", U"a"}, {U"F8."}, {}}, {}};
  const auto found = AskMDSummary(address, {"T", U"b < 35"}, sets, columns);
  ASSERT_THAT(found, SizeIs(3));
  const Selection alone[] = {{"T", U"b < 35 and (x > 20 or b = 3)"}, {"T", U"b < 35"}, {"T", U"b < 35"}};
  for (std::size_t i = 0; i < 3; ++i) {
    Selection rows = alone[i];
    rows.by.columns = sets[i].columns;
    rows.by.formats = sets[i].formats;
    const auto expected = AskGroupSummary(address, rows, columns);
    ASSERT_EQ(found[i].size(), expected.size());
    for (std::size_t group = 0; group < expected.size(); ++group) {
      EXPECT_EQ(found[i][group].keys, expected[group].keys);
      for (std::size_t column = 0; column < 2; ++column) {
        EXPECT_EQ(found[i][group].columns[column].n, expected[group].columns[column].n);
        EXPECT_NEAR(found[i][group].columns[column].sum, expected[group].columns[column].sum, 1e-6);
      }
    }
  }
  const std::string table = AskMDSummaryTable(address, {"T", U"b < 35"}, sets, columns);
  const auto lines = found[0].size() + found[1].size() + found[2].size();
  EXPECT_EQ(AskNumRows(address, {table}), static_cast<std::int64_t>(2 * lines));
  EXPECT_EQ(AskNumRows(address, {table, U"missing(a) and missing(b) and _column_ = 'x'"}), 1);
}

TEST_P(AssessmentTest, GroupingsHaveTheSmallestValueOfEachTextInTables) {
  std::vector<double> day(600), kind;
  std::iota(day.begin(), day.end(), 0);
  for (const double each : day) kind.push_back(std::fmod(each, 30));
  AddTable("T", {{U"day", day}, {U"k", kind}});
  const GroupingSet sets[] = {{{U"day", U"k"}, {U"YEAR4."}}};
  const QJTable groups = AskRows(address, {{AskMDSummaryTable(address, {"T"}, sets)}});
  EXPECT_EQ(groups.Columns()[0].Name(), U"day");
  EXPECT_THAT(groups.Columns()[0].Numbers(), testing::Each(testing::AnyOf(0, 366)));
}

TEST_P(AssessmentTest, GroupingsCanBeMany) {
  std::vector<double> x(100);
  std::iota(x.begin(), x.end(), 0);
  AddTable("T", {{U"x", x}});
  std::vector<GroupingSet> sets;
  for (int i = 1; i <= 100; ++i) sets.push_back({{U"x"}, {}, U"x < " + FromAscii(std::to_string(i))});
  const auto found = AskMDSummary(address, {"T"}, sets);
  ASSERT_THAT(found, SizeIs(100));
  for (std::size_t i = 0; i < 100; ++i) {
    ASSERT_THAT(found[i], SizeIs(i + 1));
    EXPECT_EQ(found[i].back().columns[0].sum, static_cast<double>(i));
  }
}

TEST_P(AssessmentTest, ClausesOfGroupingsAreIndependent) {
  AddTable("T", {{U"x", {1, 2, 3}}});
  const GroupingSet wrong[] = {{{}, {}, U"x = 1) or (x = 2"}};
  EXPECT_EQ(Failure([&] { AskMDSummary(address, {"T", U"x > 2"}, wrong); }).status, ZOLT_E_WHERE_INVALID);
  const GroupingSet unknown[] = {{{U"y"}, {}, {}}};
  EXPECT_EQ(Failure([&] { AskMDSummary(address, {"T"}, unknown); }).status, ZOLT_E_VAR_NOT_FOUND);
  const GroupingSet unknownInClause[] = {{{}, {}, U"y = 1"}};
  const Relay others = ForOtherClients(address);
  for (const ServerAddress& each : {address, others.address}) {
    EXPECT_EQ(Failure([&] { AskMDSummary(each, {"T"}, unknownInClause); }).status, ZOLT_E_WHERE_UNKNOWN_VAR);
  }
}

TEST_P(AssessmentTest, CurvesMatchSimpleCounts) {
  std::mt19937 random(8);
  std::vector<double> target, p;
  for (int i = 0; i < 3000; ++i) {
    // Includes ties and the cut-offs themselves.
    const double chance = static_cast<double>(random() % 101) / 100;
    p.push_back(random() % 30 ? chance : kMissing);
    target.push_back(random() % 100 < 100 * chance ? 1 : 0);
  }
  AddTable("T", {{U"y", target}, {U"p", p}});
  const auto tables = AskAssessment(address, {"T"}, {.predictions = {U"p"}, .target = U"y", .events = {"1"}});
  ASSERT_THAT(tables, SizeIs(2));
  EXPECT_EQ(tables[0].Name(), U"LIFTInfo");
  const QJTable& roc = tables[1];
  const auto cutOffs = Numbers(roc, U"CutOff"), tp = Numbers(roc, U"TP"), fp = Numbers(roc, U"FP"),
             specificity = Numbers(roc, U"Specificity");
  ASSERT_THAT(cutOffs, SizeIs(100));
  double rows = 0, events = 0;
  for (std::size_t i = 0; i < p.size(); ++i) {
    rows += !IsMissing(p[i]);
    events += !IsMissing(p[i]) && target[i] == 1;
  }
  for (std::size_t k = 0; k < 100; k += 7) {
    double truly = 0, falsely = 0;
    for (std::size_t i = 0; i < p.size(); ++i) {
      if (p[i] >= cutOffs[k]) (target[i] == 1 ? truly : falsely) += 1;
    }
    EXPECT_EQ(cutOffs[k], static_cast<double>(k) / 100);  // as in the rows, not a sum of steps
    EXPECT_EQ(tp[k], truly);
    EXPECT_EQ(fp[k], falsely);
    EXPECT_DOUBLE_EQ(specificity[k], (rows - events - falsely) / (rows - events));
  }
  const auto thirds = AskAssessment(
      address, {"T"}, {.predictions = {U"p"}, .target = U"y", .events = {"1"}, .cutStep = 1.0 / 3});
  EXPECT_LE(Numbers(thirds[1], U"CutOff")[2], 2.0 / 3);
  // Counts the pairs of an event and a nonevent, independently of cut-offs.
  double score = 0;
  for (std::size_t i = 0; i < p.size(); ++i) {
    for (std::size_t j = 0; j < p.size(); ++j) {
      if (IsMissing(p[i]) || IsMissing(p[j]) || target[i] != 1 || target[j] != 0) continue;
      score += p[i] > p[j] ? 1 : p[i] == p[j] ? 0.5 : 0;
    }
  }
  for (const double step : {0.01, 0.5}) {
    const auto again = AskAssessment(
        address, {"T"}, {.predictions = {U"p"}, .target = U"y", .events = {"1"}, .bins = 2, .cutStep = step});
    EXPECT_NEAR(Numbers(again[1], U"C")[0], score / events / (rows - events), 1e-12);
  }

  const auto inBin = Numbers(tables[0], U"NObs"), eventsInBin = Numbers(tables[0], U"NEvents");
  EXPECT_THAT(inBin, SizeIs(20));
  EXPECT_EQ(std::accumulate(inBin.begin(), inBin.end(), 0.0), rows);
  EXPECT_NEAR(std::accumulate(eventsInBin.begin(), eventsInBin.end(), 0.0), events, 1e-9);
}

TEST_P(AssessmentTest, ManyRowsAreCountedExactly) {
  constexpr std::size_t kRows = 100'000, kBins = 20;
  std::mt19937 random(5);
  std::vector<double> mixed(kRows), clustered(kRows), rounded(kRows), target(kRows);
  for (std::size_t i = 0; i < kRows; ++i) mixed[i] = static_cast<double>(i) / kRows;
  std::ranges::shuffle(mixed, random);
  for (std::size_t i = 0; i < kRows; ++i) {
    // Clustered, so that samples are misleading.
    clustered[i] = i % 16 ? clustered[i - 1] + 1e-9 : mixed[i] * mixed[i];
    rounded[i] = random() % 50 ? std::round(mixed[i] * 20) / 20 : kMissing;
    target[i] = static_cast<double>(random()) / random.max() < mixed[i] ? 1 : 0;
  }
  AddTable("T", {{U"y", target}, {U"mixed", mixed}, {U"clustered", clustered}, {U"rounded", rounded}});

  const auto check = [&](const std::vector<double>& predictions, const std::vector<QJTable>& tables,
                         std::size_t column, bool isRounded) {
    std::vector<std::pair<double, double>> rows;  // sorted by descending prediction
    for (std::size_t i = 0; i < kRows; ++i) {
      if (!IsMissing(rounded[i])) rows.emplace_back(predictions[i], target[i]);
    }
    std::ranges::sort(rows, std::greater());
    const auto ends = Numbers(tables[0], U"Value"), inBin = Numbers(tables[0], U"NObs"),
               events = Numbers(tables[0], U"NEvents");
    const std::size_t size = (rows.size() + kBins - 1) / kBins;
    for (std::size_t bin = 0; bin < kBins; ++bin) {
      const std::size_t begin = bin * size, end = std::min(begin + size, rows.size());
      const double next = rows[std::min(end, rows.size() - 1)].first;
      EXPECT_EQ(ends[column * kBins + bin], std::midpoint(next, rows[end - 1].first));
      EXPECT_EQ(inBin[column * kBins + bin], static_cast<double>(end - begin));
      if (isRounded) continue;  // rows with equal predictions may be in either bin
      double found = 0;
      for (std::size_t i = begin; i < end; ++i) found += rows[i].second;
      EXPECT_NEAR(events[column * kBins + bin], found, 1e-9);
    }
    const auto cutOffs = Numbers(tables[1], U"CutOff"), tp = Numbers(tables[1], U"TP"),
               fp = Numbers(tables[1], U"FP");
    for (std::size_t k = column * 100; k < (column + 1) * 100; ++k) {
      double truly = 0, falsely = 0;
      for (const auto& [prediction, isEvent] : rows) {
        if (prediction >= cutOffs[k]) (isEvent ? truly : falsely) += 1;
      }
      EXPECT_EQ(tp[k], truly);
      EXPECT_EQ(fp[k], falsely);
    }
  };
  for (const auto& [name, predictions] : {std::pair(U"mixed", &mixed), std::pair(U"clustered", &clustered)}) {
    const auto tables = AskAssessment(
        address, {"T"}, {.predictions = {name, U"rounded"}, .target = U"y", .events = {"1"}, .bins = kBins});
    ASSERT_THAT(tables, SizeIs(2));
    check(*predictions, tables, 0, false);
    check(rounded, tables, 1, true);
  }
}

TEST_P(AssessmentTest, BinsAreOrderedByDescendingPrediction) {
  std::vector<double> p, y;
  for (int i = 0; i < 81; ++i) {
    p.push_back(i / 100.0 + 0.005);  // between the cut-offs
    y.push_back(i >= 72);
  }
  AddTable("T", {{U"p", p}, {U"y", y}, {U"all", std::vector<double>(p.size(), 1)}});
  const AssessmentRequest query{.predictions = {U"p"}, .target = U"y", .events = {"1"}, .bins = 10};
  const std::vector<QJTable> tables = AskAssessment(address, {"T"}, query);
  EXPECT_THAT(Numbers(tables[0], U"NObs"), ElementsAre(9, 9, 9, 9, 9, 9, 9, 9, 9, 0));
  EXPECT_THAT(Numbers(tables[0], U"NEvents"), ElementsAre(9, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_EQ(Numbers(tables[0], U"Lift")[0], 10);
  EXPECT_EQ(Numbers(tables[0], U"CumLift")[9], 1);
  EXPECT_NEAR(Numbers(tables[0], U"Value")[0], 0.72, 1e-12);
  EXPECT_EQ(Numbers(tables[0], U"Value")[9], 0.005);
  for (const TextView perfect : {U"C", U"Gini", U"Gamma"}) EXPECT_EQ(Numbers(tables[1], perfect)[0], 1);
  std::vector<double> best(100);
  best[72] = 1;
  EXPECT_EQ(Numbers(tables[1], U"KS"), best);

  Selection byGroup{"T"};
  byGroup.by.columns = {U"all"};
  const std::vector<std::string> resultTables = AskAssessmentTables(address, byGroup, query);
  ASSERT_THAT(resultTables, SizeIs(2));
  EXPECT_EQ(AskNumRows(address, {resultTables[0]}), 10);
  EXPECT_EQ(AskNumRows(address, {resultTables[1], U"_tp_ = 9 and _c_ = 1"}), 73);
}

TEST_P(AssessmentTest, PredictionsOfNumbersHaveMeansInEachBinAndGroup) {
  AddTable("T", {{U"g", {1, 1, 1, 1, 2, 2, 2, 2, 2}},
                 {U"p", {4, 3, 2, 1, 10, 10, 10, kMissing, 5}},
                 {U"y", {40, 30, 20, 10, 1, 2, 3, 100, kMissing}}});
  Selection rows{.table = "T"};
  rows.by.columns = {U"g"};
  const auto tables = AskAssessment(address, rows, {.predictions = {U"p"}, .target = U"y", .bins = 2});
  ASSERT_THAT(tables, SizeIs(1));
  EXPECT_EQ(tables[0].Name(), U"LIFTRegInfo");
  EXPECT_THAT(Numbers(tables[0], U"NObs"), ElementsAre(2, 2, 2, 1));
  EXPECT_THAT(Numbers(tables[0], U"meanP"), ElementsAre(3.5, 1.5, 10, 10));
  EXPECT_THAT(Numbers(tables[0], U"meanT"), ElementsAre(35, 15, 2, 2));
  EXPECT_THAT(Numbers(tables[0], U"maxT"), ElementsAre(40, 20, 3, 3));
  const double first = 9 * std::sqrt(7.5), second = std::sqrt((81 + 64 + 49) / 3.0);
  EXPECT_THAT(Numbers(tables[0], U"RMSE"), ElementsAre(first, first, second, second));
  const Relay others = ForOtherClients(address);
  const auto plain = AskAssessment(others.address, rows, {.predictions = {U"p"}, .target = U"y", .bins = 2});
  EXPECT_EQ(plain[0].Columns().back().Name(), U"maxT");
}

TEST_P(AssessmentTest, BinsEndBetweenInfinities) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  AddTable(
      "T",
      {{U"p", {kInfinity, -kInfinity, kInfinity, -kInfinity}}, {U"y", {1, 0, 1, 0}}, {U"g", {1, 1, 1, 1}}});
  for (const std::vector<Text>& by : {std::vector<Text>{}, {U"g"}}) {
    Selection rows{.table = "T"};
    rows.by.columns = by;
    AssessmentRequest query{.predictions = {U"p"}, .target = U"y", .events = {"1"}, .bins = 2};
    EXPECT_THAT(Numbers(AskAssessment(address, rows, query)[0], U"NEvents"), ElementsAre(2, 0));
    query.events.clear();
    EXPECT_THAT(Numbers(AskAssessment(address, rows, query)[0], U"meanT"), ElementsAre(1, 0));
  }
}

TEST_P(AssessmentTest, EventsAreComparedByFormattedText) {
  AddTable("T", {{U"p", {0.9, 0.2, 0.8, 0.1}}, {U"day", {0, 1, 0, 400}}});
  const auto tables = AskAssessment(address, {"T"},
                                    {.predictions = {U"p"},
                                     .target = U"day",
                                     .events = {"1960", "1961"},
                                     .format = U"YEAR4.",
                                     .bins = 2,
                                     .cutStep = 0.5});
  EXPECT_THAT(Numbers(tables[1], U"TP"), ElementsAre(3, 2, 1, 0));
  EXPECT_THAT(Numbers(tables[1], U"FP"), ElementsAre(1, 0, 3, 2));
  const auto unknown =
      AskAssessment(address, {"T"}, {.predictions = {U"p"}, .target = U"day", .events = {"1960"}, .bins = 2});
  EXPECT_THAT(Numbers(unknown[0], U"NEvents"), ElementsAre(0, 0));
  EXPECT_THAT(Numbers(unknown[0], U"NObs"), ElementsAre(2, 2));
  EXPECT_THAT(Numbers(unknown[1], U"TP"), testing::AllOf(SizeIs(100), testing::Each(0)));
  EXPECT_TRUE(IsMissing(Numbers(unknown[1], U"C")[0]));
}

// Predicted probabilities of rare events are all below the first cut-off.
TEST_P(AssessmentTest, RanksDistinguishRareEvents) {
  const std::vector<double> p{.001, .002, .003, .004, .004, .005, .006, .007}, y{0, 0, 1, 0, 1, 0, 0, 1},
      g{1, 1, 1, 1, 1, 1, 1, 1};
  AddTable("T", {{U"p", p}, {U"y", y}, {U"g", g}});
  AssessmentRequest request{
      .predictions = {U"p"}, .target = U"y", .events = {"1"}, .bins = 2, .cutStep = 0.5};
  for (const std::vector<Text>& by : {std::vector<Text>{}, {U"g"}}) {
    Selection rows{.table = "T"};
    rows.by.columns = by;
    const auto roc = AskAssessment(address, rows, request)[1];
    // C is the statistic of R's wilcox.test, and the distance that of ks.test; the others were computed from
    // the 15 pairs.
    EXPECT_DOUBLE_EQ(Numbers(roc, U"C")[0], 9.5 / 15);
    EXPECT_DOUBLE_EQ(Numbers(roc, U"Gini")[0], 4 / 15.0);
    EXPECT_DOUBLE_EQ(Numbers(roc, U"Gamma")[0], 4 / 14.0);
    EXPECT_DOUBLE_EQ(Numbers(roc, U"Tau")[0], 4 / 28.0);
    EXPECT_DOUBLE_EQ(Numbers(roc, U"KSDistance")[0], 0.4);
  }
}

// The events in both intervals, 0.2 and 0.7, 0.9, are compared with the other rows, 0.1 and 0.6. The row with
// a negative prediction only counts for tau.
TEST_P(AssessmentTest, RanksOfOtherClientsAreIntervalsBetweenCutOffs) {
  AddTable("T", {{U"p", {-0.5, 0.1, 0.2, 0.6, 0.7, 0.9}}, {U"y", {0, 0, 1, 0, 1, 1}}});
  const auto roc =
      AskAssessment(address, {.table = "T", .asOtherClient = true},
                    {.predictions = {U"p"}, .target = U"y", .events = {"1"}, .bins = 2, .cutStep = 0.5})[1];
  EXPECT_EQ(roc.Columns().back().Name(), U"Tau");
  EXPECT_TRUE(roc.Columns().back().Label().empty());
  EXPECT_DOUBLE_EQ(Numbers(roc, U"C")[0], (0.5 * 3 + 2) / 6);
  EXPECT_DOUBLE_EQ(Numbers(roc, U"Gini")[0], 1 / 6.0);
  EXPECT_DOUBLE_EQ(Numbers(roc, U"Gamma")[0], 1 / 3.0);
  EXPECT_DOUBLE_EQ(Numbers(roc, U"Tau")[0], 1 / 15.0);
}

// There are so many predictions in six columns that similar ones have the same rank.
TEST_P(AssessmentTest, RanksOfManyRowsAreCloseEnough) {
  constexpr std::size_t kRows = 200'000;
  std::vector<double> p(kRows), y(kRows);
  double events = 0, pairs = 0;
  for (std::size_t i = 0; i < kRows; ++i) {
    p[i] = std::exp(static_cast<double>(i) / 1000);
    y[i] = i % 997 == 0 || (i % 1009 == 0 && i > kRows / 2);
    events += y[i];
    if (y[i] == 1) pairs += static_cast<double>(i) - (events - 1);
  }
  AddTable("T", {{U"p", p}, {U"y", y}});
  for (const std::size_t columns : {1, 6}) {
    const auto tables = AskAssessment(
        address, {"T"}, {.predictions = std::vector<Text>(columns, U"p"), .target = U"y", .events = {"1"}});
    EXPECT_NEAR(Numbers(tables[1], U"C")[0], pairs / events / (kRows - events), columns == 1 ? 1e-12 : 5e-5);
  }
}

TEST_P(AssessmentTest, EventsCanBeMany) {
  constexpr std::size_t kMany = 20'000;
  std::vector<double> p(kMany), y(kMany);
  AssessmentRequest query{.predictions = {U"p"}, .target = U"y", .bins = 2, .cutStep = 0.5};
  for (std::size_t i = 0; i < kMany; ++i) {
    p[i] = i % 2 ? 0.75 : 0.25;
    y[i] = static_cast<double>(i);
    query.events.push_back(std::to_string(i));
  }
  AddTable("T", {{U"p", p}, {U"y", y}});
  const std::vector<double> tp = Numbers(AskAssessment(address, {"T"}, query)[1], U"TP");
  ASSERT_THAT(tp, SizeIs(2 * kMany));
  for (std::size_t i = 0; i < kMany; ++i) {
    ASSERT_EQ(tp[2 * i], 1);
    ASSERT_EQ(tp[2 * i + 1], i % 2);
  }
}

TEST_P(AssessmentTest, TargetsMustExistAndMatchTheEvents) {
  AddTable("T", {{U"p", {1, 2}}});
  const auto ask = [&](const AssessmentRequest& query) {
    return Failure([&] { AskAssessment(address, {"T"}, query); }).status;
  };
  EXPECT_EQ(ask({.predictions = {U"p"}, .target = {}}), ZOLT_E_RESPONSE_MISSING);
  EXPECT_EQ(ask({.predictions = {U"p"}, .target = U"kind"}), ZOLT_E_VAR_NOT_NUMERIC);
  EXPECT_EQ(ask({.predictions = {U"p"}, .target = U"none"}), ZOLT_E_VAR_NOT_FOUND);
}

}  // namespace
}  // namespace zolt
