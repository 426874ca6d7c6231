/*
 * Checks percentiles, box plots, histograms and kernel densities that the server computes against
 * results found independently. Each test sends a small or generated table, asks for a distribution
 * through the client functions and compares the answer with a simple calculation on the same
 * values or with numbers worked out by hand. The two helpers that add the table T also drop it, so
 * a test can call them repeatedly, while tests that add T themselves must drop it before adding
 * another. Missing values, ties, infinities and invalid requests are covered along with ordinary
 * data.
 */
#include "client/distributions.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <numbers>
#include <random>

#include "client/results.h"
#include "client/rows.h"
#include "request/flags.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

// Minimal parameters leave out most fields.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class DistributionsTest : public ServiceTest {
 protected:
  // Returns the value below which the given percentage of the others lies, or the mean of two.
  static double Percentile(std::vector<double> values, double percentage) {
    // Missing values don't count towards the percentage and would upset the sorting. The vector is
    // a copy, so the caller's order is kept.
    std::erase_if(values, IsMissing);
    if (values.empty()) return kMissing;
    std::ranges::sort(values);
    // Of {1, 2, 3, 4}, 50 percent is a share of 2, a whole number, so the result lies midway
    // between the second and third value: 2.5. For 33 percent the share is 1.32 and the result is
    // the second value, 2.
    const double share = static_cast<double>(values.size()) * percentage / 100;
    const auto below = static_cast<std::size_t>(share);
    // At 100 percent the share equals the size, so this must come before the access to
    // values[below].
    if (below >= values.size()) return values.back();
    // Without the second condition, 0 percent would read the element before the first. It yields
    // the smallest value instead.
    const bool isBetween = share == static_cast<double>(below) && below > 0;
    return isBetween ? std::midpoint(values[below - 1], values[below]) : values[below];
  }

  std::vector<double> PercentilesOf(const std::vector<double>& values, const std::vector<double>& at) {
    AddTable("T", {{U"x", values}});
    std::vector<double> found;
    for (const PercentileInGroup& each : AskPercentiles(address, {"T"}, {}, at)) found.push_back(each.value);
    AskDrop(address, "T");
    return found;
  }

  // Returns "lower upper count" for each bin.
  std::vector<std::string> BinsOf(const std::vector<double>& values, HistogramRequest query) {
    query.column = U"x";
    AddTable("T", {{U"x", values}});
    std::vector<std::string> lines;
    for (const auto& bin : AskHistogram(address, {"T"}, query)) {
      // Edges are rounded to six decimals so that tiny differences don't change the text. An upper
      // edge beyond 1e300 means that the last bin is open and is shown as "end".
      lines.push_back(NumberToText(std::round(bin.lower * 1e6) / 1e6, 12) + " " +
                      (bin.upper > 1e300 ? "end" : NumberToText(std::round(bin.upper * 1e6) / 1e6, 12)) +
                      " " + NumberToText(bin.count, 12));
    }
    AskDrop(address, "T");
    return lines;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, DistributionsTest, kProcesses);

TEST_P(DistributionsTest, PercentilesAreThoseOfSortedValues) {
  std::mt19937_64 random(7);
  std::normal_distribution<double> normal(100, 20);
  std::map<std::string, std::vector<double>> cases{
      {"four", {4, 1, 3, 2}},
      {"one", {5}},
      {"two", {-1, 7}},
      {"ties", {}},
      {"far apart", {1e-300, 1e300, -1e300, 0, -0.0, 1e-300, 5}},
      {"missing", {kMissing, 3, kMissing, 1}},
      {"none", {kMissing, kMissing}},
      {"many", {}},
      {"many ties", {}},
      {"many near 0, a few far away", {}},
  };
  // Few different values, so that most percentiles fall within a run of equal ones.
  for (int i = 0; i < 1000; ++i) cases["ties"].push_back(static_cast<double>(random() % 3));
  for (int i = 0; i < 80'000; ++i) {
    cases["many"].push_back(i % 11 == 0 ? kMissing : normal(random));
    // 80 of the 80,000 values are multiples of 1e200, the first of them 0. Bins of equal width
    // over the whole range would put nearly all the others into one.
    cases["many near 0, a few far away"].push_back(i % 1000 == 0 ? 1e200 * i : normal(random) - 100);
    cases["many ties"].push_back(i % 3 == 0 ? std::round(normal(random)) : 100);
  }
  const std::vector<double> at = {50, 0, 100, 25, 75, 99.9, 33, 1, 50};  // unsorted, with a duplicate
  for (const auto& [name, values] : cases) {
    // One result per percentage, in the order of the request. Pointwise also compares the lengths,
    // so the duplicate 50 must be answered twice.
    std::vector<double> expected;
    for (const double percentage : at) expected.push_back(Percentile(values, percentage));
    EXPECT_THAT(PercentilesOf(values, at), testing::Pointwise(testing::NanSensitiveDoubleEq(), expected))
        << name;
  }
}

TEST_P(DistributionsTest, PercentilesAreThoseOfEachGroup) {
  std::mt19937 random(3);
  std::vector<double> group, x, y;
  std::map<double, std::vector<double>> xOf, yOf;
  for (int i = 0; i < 50'000; ++i) {
    // Many small groups and two large ones.
    group.push_back(random() % 3 ? random() % 400 : 400 + random() % 2);
    x.push_back(random() % 10 ? static_cast<double>(random() % 1000) / 7 : kMissing);
    y.push_back(static_cast<double>(random()) - 1e9);
    // Repeats the selection of the request below. A missing x counts as less than 140, so its row
    // stays and its y enters the percentiles. Values of x reach 999 / 7 = 142.7, so some rows are
    // left out.
    if (x.back() <= 140 || IsMissing(x.back())) {
      xOf[group.back()].push_back(x.back());
      yOf[group.back()].push_back(y.back());
    }
  }
  AddTable("T", {{U"g", group}, {U"x", x}, {U"y", y}});
  const Text columns[] = {U"y", U"x"};
  const double at[] = {10, 50, 90};
  Selection rows{.table = "T", .where = U"x <= 140"};
  rows.by.columns = {U"g"};
  rows.by.flags = flag::levelsByValue;
  const std::vector<PercentileInGroup> found = AskPercentiles(address, rows, columns, at);
  // Two columns by three percentages for each group. The iterator below relies on this size, as it
  // isn't compared with the end.
  ASSERT_EQ(found.size(), xOf.size() * 6);
  auto next = found.begin();
  // The map is ordered by group number, which matches the levels sorted by value in the request.
  // Within a group, the columns follow in the order requested, y before x, and within a column the
  // percentages.
  for (const auto& [number, values] : xOf) {
    for (const std::vector<double>* const of : {&std::as_const(yOf.at(number)), &values}) {
      for (const double percentage : at) {
        EXPECT_EQ(next->percentage, percentage);
        ASSERT_THAT(next->value, testing::NanSensitiveDoubleEq(Percentile(*of, percentage)))
            << number << " " << percentage;
        ++next;
      }
    }
  }
}

TEST_P(DistributionsTest, PercentilesBecomeATable) {
  AddTable("T", {{U"g", {2, 1, 1, 1, 1}}, {U"x", {7, 1, 2, 3, 4}}});
  Selection rows{.table = "T"};
  rows.by.columns = {U"g"};
  const Text columns[] = {U"x"};
  const double at[] = {50};
  const std::string table = AskPercentileTable(address, rows, columns, at);
  // The order of rows in the table isn't part of the test, so they are sorted. Group 1 has the
  // values 1 to 4 with the median 2.5, group 2 the single value 7.
  std::vector<std::string> lines = RowLines(AskRows(address, {.rows = {table}}));
  std::ranges::sort(lines);
  ASSERT_THAT(lines, SizeIs(2));
  EXPECT_THAT(lines[0], testing::MatchesRegex("1 +1 +x +50 2.5 1"));
  EXPECT_THAT(lines[1], testing::MatchesRegex("2 +2 +x +50 7 1"));
}

// Which zero comes first depends on the distribution of rows.
TEST_P(DistributionsTest, PercentilesTreatBothZerosAsEqual) {
  AddTable("T", {{U"g", {1, 1, 1}}, {U"x", {-0.0, -0.0, 5}}});
  const Text columns[] = {U"x"};
  const double at[] = {50};
  for (const std::vector<Text>& by : {std::vector<Text>(), {U"g"}}) {
    const auto found = AskPercentiles(address, {.table = "T", .by = {.columns = by}}, columns, at);
    EXPECT_EQ(found.at(0).value, 0);
    // The comparison above can't tell -0.0 from 0, so the sign is tested separately. The median is
    // the second of three values, -0.0, but has to arrive as a positive zero.
    EXPECT_FALSE(std::signbit(found[0].value)) << by.size();
  }
}

TEST_P(DistributionsTest, NoPercentileLiesBeyondAHundred) {
  AddTable("T", {{U"x", {1, 2}}});
  // The valid 50 in front doesn't help: one wrong percentage fails the whole request.
  for (const double wrong : {-0.1, 100.1, kMissing}) {
    const double at[] = {50, wrong};
    EXPECT_EQ(Failure([&] { AskPercentiles(address, {"T"}, {}, at); }).status, ZOLT_E_PERCENTILE_RANGE);
  }
}

TEST_P(DistributionsTest, BoxPlotsListOutliers) {
  // Outliers lie more than 1.5 times the distance between the quartiles outside them. In the third
  // case the quartiles are 10 and 15, so the fences are 2.5 and 22.5. This leaves -90, -80 and 40
  // as outliers, and the whiskers end at 10 and 16, the outermost values within the fences.
  const struct {
    std::vector<double> values;
    std::vector<double> box;  // quartiles and whiskers
    std::vector<double> low, high;
  } kCases[] = {
      {{1, 2, 3, 4, 5, 6, 7, 8}, {2.5, 4.5, 6.5, 1, 8}, {}, {}},
      {{1, 2, 3, 4, 100}, {2, 3, 4, 1, 4}, {}, {100}},
      {{-90, -80, 10, 11, 12, 13, 14, 15, 16, 40}, {10, 12.5, 15, 10, 16}, {-90, -80}, {40}},
      {{3}, {3, 3, 3, 3, 3}, {}, {}},
  };
  for (const auto& [values, box, low, high] : kCases) {
    AddTable("T", {{U"x", values}});
    const std::vector<Box> found = AskBoxPlot(address, {"T"}, {}, 5);
    ASSERT_THAT(found, SizeIs(1));
    const QJPLIM_BOXPLOT& record = found[0].record;
    EXPECT_THAT(std::vector({record.quartiles[0], record.quartiles[1], record.quartiles[2], record.lowWhisker,
                             record.highWhisker}),
                testing::ElementsAreArray(box));
    EXPECT_EQ(found[0].low, low);
    EXPECT_EQ(found[0].high, high);
    // Edges and widths belong to counted outliers, so they are missing when the outliers are
    // listed.
    EXPECT_TRUE(IsMissing(record.lowEdge) && IsMissing(record.highWidth));
    AskDrop(address, "T");
  }
}

TEST_P(DistributionsTest, ManyOutliersAreCountedInBins) {
  std::vector<double> values(1000, 5);
  for (int i = 0; i < 1000; ++i) values[i] += i % 10;
  // Adds 41 outliers, one more than the limit of the first request.
  for (int i = 0; i <= 40; ++i) values.push_back(100 + i);
  AddTable("T", {{U"x", values}});
  const Box box = AskBoxPlot(address, {"T"}, {}, 40, 4).at(0);
  // Four bins of width 10 from 100 to 140. The last one includes its upper edge and so holds 11,
  // from 130 to 140.
  EXPECT_THAT(box.high, ElementsAre(10, 10, 10, 11));
  EXPECT_EQ(box.record.highEdge, 100);
  EXPECT_NEAR(box.record.highWidth, 10, 1e-6);
  EXPECT_THAT(box.low, IsEmpty());
  // With a limit of 41 the outliers are listed one by one again.
  EXPECT_EQ(AskBoxPlot(address, {"T"}, {}, 41, 4).at(0).high.size(), 41u);
  // Neither a limit of 0 nor -3 bins is an error: the outliers are counted in ten bins.
  const Box usual = AskBoxPlot(address, {.table = "T", .by = {.flags = flag::withOutliers}}, {}, 0, -3).at(0);
  EXPECT_EQ(usual.high.size(), 10u);
  const Box plain = AskBoxPlot(address, {"T"}).at(0);
  EXPECT_EQ(plain.record.highCount, 0);
  EXPECT_EQ(plain.record.highEdge, 0);
}

TEST_P(DistributionsTest, HistogramsHaveTheRequestedBins) {
  const std::vector<double> few = {1, 2, 2, 3, 3, 3}, hundred = [] {
    std::vector<double> values;
    for (int i = 0; i <= 100; ++i) values.push_back(i);
    return values;
  }();
  const double missing = kMissing;
  // Bins include their lower edge: 2 belongs to the bin from 2 to 3.
  EXPECT_THAT(BinsOf(few, {}), ElementsAre("1 2 1", "2 3 2", "3 4 3"));
  EXPECT_THAT(BinsOf({1, 2, missing, 2, 3, 3, 3}, {}), ElementsAre("1 2 1", "2 3 2", "3 4 3"));
  EXPECT_THAT(BinsOf({missing, missing}, {}), IsEmpty());
  // For other clients, a column with missing values has regular bins.
  AddTable("T", {{U"x", {1, 2, missing, 2, 3, 3, 3}}});
  const Selection ofOthers{.table = "T", .asOtherClient = true};
  EXPECT_THAT(AskHistogram(address, {"T", U"x > 0"}, {.column = U"x"}), SizeIs(3));
  EXPECT_THAT(AskHistogram(address, ofOthers, {.column = U"x"}), testing::Not(SizeIs(3)));
  AskDrop(address, "T");
  // After the last edge a bin is added up to the largest value, which it includes: 90 to 100 holds
  // 11 values.
  EXPECT_THAT(BinsOf(hundred, {.edges = {0, 10, 90}}), ElementsAre("0 10 10", "10 90 80", "90 100 11"));
  // The 50 values below the first edge aren't counted. No value lies beyond 200, so the added bin
  // is empty and open.
  EXPECT_THAT(BinsOf(hundred, {.edges = {50, 200}}), ElementsAre("50 200 51", "200 end 0"));
  EXPECT_THAT(BinsOf(hundred, {.bins = 4, .haveEqualCounts = true}),
              ElementsAre("0 25 25", "25 50 25", "50 75 25", "75 100 26"));
  EXPECT_THAT(BinsOf(hundred, {.bins = 3, .alignment = BinAlignment::LowerEdge}),
              ElementsAre("0 50 50", "50 100 50", "100 150 1"));
  EXPECT_THAT(BinsOf({-3, 5}, {.bins = 2}), SizeIs(2));
  // Outliers beyond the fences at -50 and 150 have their own bins.
  std::vector<double> far = hundred;
  far.push_back(1000);
  // With 1000 added, the quartiles are 25 and 76, so the upper fence is 76 + 1.5 * 51 = 152.5. Two
  // of the three bins share the range from 0 to there, each 76.25 wide, and the third holds the
  // outlier.
  EXPECT_THAT(
      BinsOf(far, {.bins = 3, .options = {.outlierBins = 1, .dropEmptyBins = 0, .roundingUnit = missing}}),
      ElementsAre("0 76.25 77", "76.25 152.5 24", "152.5 1000 1"));
  EXPECT_EQ(BinsOf(far, {.options = {1, 0, missing}}).back(), "152.5 1000 1");
  // Up to this limit, integers have their own bins.
  EXPECT_THAT(BinsOf({2, 2, 3, 3, 4, 4, 11}, {.options = {1, 0, missing}}),
              ElementsAre("2 3 2", "3 4 2", "4 5 2", "5 6 0", "6 7 0", "7 8 0", "8 11 1"));
  // Both quartiles are 3, so the fence is 3 as well. The bin of the outlier has no width, but must
  // still count it.
  EXPECT_THAT(BinsOf({3, 3, 3, 3, 3.5}, {.options = {1, 0, missing}}), ElementsAre("3 3.5 4", "3.5 3.5 1"));
  // Of the three bins, the middle one is empty and dropped.
  EXPECT_THAT(BinsOf({0, 0, 9, 9}, {.bins = 3, .options = {0, 1, missing}}), SizeIs(2));
}

TEST_P(DistributionsTest, HistogramsCountEveryRow) {
  std::mt19937 random(11);
  constexpr std::size_t kColumns = 12;
  std::vector<Text> names(kColumns, U"x");
  std::vector<Column> columns;
  for (std::size_t i = 0; i < kColumns; ++i) {
    std::vector<double> values;
    // Moves the values by amounts from less than 1 to about a million, while they spread over some
    // 430. Edges are thus computed at very different scales.
    const double shift =
        std::ldexp(static_cast<double>(random()) - 2e9, static_cast<int>(random() % 20) - 30);
    for (int j = 0; j < 200; ++j) values.push_back(shift + static_cast<double>(random()) / 1e7);
    columns.push_back({names[i] += static_cast<QJChar>(U'a' + i), values});
  }
  AddTable("T", columns);
  for (std::size_t i = 0; i < kColumns; ++i) {
    const std::vector<double>& values = columns[i].values;
    // The twelve columns try each combination of the three alignments and the two closed sides
    // twice.
    const auto bins = AskHistogram(
        address, {"T"},
        {.column = names[i], .alignment = static_cast<BinAlignment>(i % 3), .isRightClosed = i % 2 == 0});
    double rows = 0;
    for (const auto& bin : bins) rows += bin.count;
    // A value on an edge must be counted once, whichever side is closed.
    EXPECT_EQ(rows, 200);
    EXPECT_LE(bins.front().lower, *std::ranges::min_element(values) + 1e-6);
    EXPECT_GE(bins.back().upper, *std::ranges::max_element(values) - 1e-6);
  }
}

TEST_P(DistributionsTest, HistogramsCountInfiniteValuesBetweenEdges) {
  const double infinite = std::numeric_limits<double>::infinity();
  const std::vector<double> values = {-infinite, 1, 2, 3, 4, 5, 6, infinite};
  AddTable("T", {{U"x", values}});
  const HistogramRequest queries[] = {
      {.column = U"x", .bins = 2, .haveEqualCounts = true},
      {.column = U"x",
       .bins = 3,
       .options = {.outlierBins = 1, .dropEmptyBins = 0, .roundingUnit = kMissing}},
      {.column = U"x", .edges = {-infinite, 4}}};
  for (const HistogramRequest& query : queries) {
    const auto bins = AskHistogram(address, {"T"}, query);
    ASSERT_GE(bins.size(), 2u);
    double rows = 0;
    for (const auto& bin : bins) rows += bin.count;
    // Both infinite values have to be in some bin, along with the six finite ones.
    EXPECT_EQ(rows, 8) << &query - queries;
  }
  // With an upper bound set by the client.
  const auto cut = AskHistogram(address, {"T"}, {.column = U"x", .highest = 5, .edges = {0, 4}});
  // The bin from 4 ends at the bound of 5, which it includes. So it counts 4 and 5, but neither 6
  // nor the infinite value.
  EXPECT_EQ(cut.at(1).count, 2);
}

// Some programs mark missing limits with the largest number.
TEST_P(DistributionsTest, HistogramsRefuseRangesThatBinsWouldExceed) {
  std::vector<double> values(60, 1);
  values[7] = std::numeric_limits<double>::max();
  AddTable("T", {{U"x", values}});
  // Tries both a number of bins chosen by the server and a given one.
  for (const std::int32_t bins : {0, 3}) {
    EXPECT_EQ(StatusOfRequest([&] { AskHistogram(address, {"T"}, {.column = U"x", .bins = bins}); }),
              ZOLT_E_NO_BINS);
  }
}

TEST_P(DistributionsTest, HistogramsMayHaveAMillionBins) {
  AddTable("T", {{U"x", {0, 1, 7}}});
  double rows = 0;
  for (const auto& bin : AskHistogram(address, {"T"}, {.column = U"x", .bins = 1'000'000})) rows += bin.count;
  EXPECT_EQ(rows, 3);
}

TEST_P(DistributionsTest, HistogramsRefuseInvalidIntervals) {
  AddTable("T", {{U"x", {1, 2}}});
  const auto ask = [&](const HistogramRequest& query) {
    return Failure([&] { AskHistogram(address, {"T"}, query); }).status;
  };
  // Edges must rise strictly, so a repeated one is refused.
  EXPECT_EQ(ask({.column = U"x", .edges = {0, 10, 10}}), ZOLT_E_BIN_EDGES);
  EXPECT_EQ(ask({.column = U"x", .edges = {0, kMissing, 10}}), ZOLT_E_BIN_EDGES);
  EXPECT_EQ(ask({.column = U"x", .bins = -1}), ZOLT_E_BIN_COUNT_NEGATIVE);
  EXPECT_EQ(ask({.column = U"x", .bins = 2'000'000'000}), ZOLT_E_NO_MEMORY);
  EXPECT_EQ(ask({.column = U"kind"}), ZOLT_E_VAR_NOT_NUMERIC);
}

TEST_P(DistributionsTest, DensitiesAreSumsOfKernels) {
  std::mt19937 random(5);
  std::normal_distribution<double> normal(3, 2);
  std::vector<double> values;
  // A quarter of the values lie around 15, the others around 3, so the curve has two peaks.
  for (int i = 0; i < 3000; ++i) values.push_back(i % 4 ? normal(random) : normal(random) + 12);
  AddTable("T", {{U"x", values}});
  const auto n = static_cast<double>(values.size());
  const struct {
    std::int32_t code;
    double (*at)(double z);
  } kKernels[] = {
      {0, [](double z) { return std::exp(-z * z / 2) / std::sqrt(2 * std::numbers::pi); }},
      {1, [](double z) { return std::max(1 - std::abs(z), 0.0); }},
      {2, [](double z) { return std::max(0.75 * (1 - z * z), 0.0); }},
  };
  for (const auto& [code, kernel] : kKernels) {
    QJPLIM_KDE_PARMS query{};
    FillField(query.var, U"x");
    query.kernelType = code;
    query.scale = 2;
    query.bandWidth = 1;
    // Missing bounds leave the range of the curve to the server.
    query.lowerBound = query.upperBound = kMissing;
    const Density density = AskDensity(address, {"T"}, query);
    ASSERT_GT(density.x.size(), 100u);
    EXPECT_EQ(density.record.n, 3000);
    // The bandwidth is the returned scale divided by the fifth root of n, which is about 4.96 for
    // 3,000 values. Taking the scale from the answer tests the curve against what the server
    // reports.
    const double h = density.record.scale / std::pow(n, 0.2);
    // Each point needs a sum over all 3,000 values, so every tenth point has to do.
    for (std::size_t i = 0; i < density.x.size(); i += 10) {
      double sum = 0;
      for (const double value : values) sum += kernel((density.x[i] - value) / h);
      EXPECT_NEAR(density.y[i], sum / (n * h), 2e-3) << code << " at " << density.x[i];
    }
    // The two indexes must mark grid points that enclose the data.
    EXPECT_LE(density.x[static_cast<std::size_t>(density.record.minIndex)],
              *std::ranges::min_element(values));
    EXPECT_GE(density.x[static_cast<std::size_t>(density.record.maxIndex)],
              *std::ranges::max_element(values));
  }
}

// The curve may end at a grid point.
TEST_P(DistributionsTest, DensitiesHaveNoPointTwice) {
  AddTable(
      "T",
      {{U"a", {1.6, 2, 3, 4, 5.1}}, {U"b", {0.1, 0.5, 0.6, 0.7, 0.9}}, {U"c", {0.3, 0.4, 0.7, 1.9, 2.3}}});
  for (const TextView column : {U"a", U"b", U"c"}) {
    QJPLIM_KDE_PARMS query{.lowerBound = kMissing, .upperBound = kMissing};
    FillField(query.var, column);
    const std::vector<double> x = AskDensity(address, {"T"}, query).x;
    ASSERT_GT(x.size(), 2u);
    // Compares the distance with the width of the curve, so rounding doesn't hide a repeated
    // point. A falling step would be found too, as its difference is negative.
    const auto isNear = [&](double a, double b) { return b - a < 1e-9 * (x.back() - x.front()); };
    EXPECT_EQ(std::ranges::adjacent_find(x, isNear), x.end()) << ToUtf8(column);
  }
}

TEST_P(DistributionsTest, DensitiesHandleEmptyAndConstantColumns) {
  AddTable("T", {{U"none", std::vector(1000, kMissing)}, {U"one", std::vector(1000, 5.0)}});
  QJPLIM_KDE_PARMS query{.var = U"none", .lowerBound = kMissing, .upperBound = kMissing};
  EXPECT_EQ(AskDensity(address, {"T"}, query).record.points, 0);
  query = {.var = U"one", .lowerBound = kMissing, .upperBound = kMissing};
  const Density one = AskDensity(address, {"T"}, query);
  // All values are equal, so their spread gives no bandwidth. There must still be a curve, and one
  // that stays near 5.
  ASSERT_GT(one.record.points, 2);
  EXPECT_GE(one.x.front(), 0);
  EXPECT_LE(one.x.back(), 10);
  // The requests above leave the number of points at 0, which is accepted. A negative one isn't.
  query.points = -1;
  EXPECT_EQ(Failure([&] { AskDensity(address, {"T"}, query); }).status, ZOLT_E_BAD_PARM_VALUE);
}

}  // namespace
}  // namespace zolt
