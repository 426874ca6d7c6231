// Grouping with nearly as many groups as rows, which is done by sorting. The result must be the same as with
// hash aggregation, on one process and on grids.
#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <random>
#include <set>

#include "client/aggregates.h"
#include "client/distributions.h"
#include "client/groups.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "request/flags.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

class ManyGroupsTest : public ServiceTest {
 protected:
  struct Sale {
    double id, measure, day, units;
    std::string name, shop;
  };

  // Ids have both signs and several kinds of missing values. Different measures may have the same text.
  ManyGroupsTest() {
    constexpr int kSales = 260'000;  // enough for samples to predict many groups
    std::mt19937 random(5);
    const auto draw = [&](unsigned below) { return static_cast<double>(random() % below); };
    RowLayout layout;
    for (const TextView column : {U"id", U"measure", U"day", U"units"}) layout.AddNumVar(column);
    layout.AddChrVar(U"name", 21);
    layout.AddChrVar(U"shop", 3);
    RowWriter rows(layout);
    for (int i = 0; i < kSales; ++i) {
      const Sale& sale = sales.emplace_back(Sale{
          random() % 500 ? (draw(900'000) - 300'000) / 4 : MissingOfRank(i % 3),
          (1 + draw(900'000) / 64) * (1 + draw(3) * 0x1p-52), random() % 50 ? draw(1000) : kMissing, draw(9),
          (i % 2 ? "é" : "") + std::to_string(random() % 700 * 0x9E3779B97F4A7C + random() % 999),
          random() % 40 ? std::to_string(random() % 700) : ""});
      rows.Add(sale.id).Add(sale.measure).Add(sale.day).Add(sale.units);
      rows.Add(sale.name).Add(sale.shop);
    }
    TableUpload upload(address, "SALES", *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    upload.Send(rows.Take());
    upload.Finish();
  }

  QJTable Fetch(const std::string& made) const {
    QJTable rows = AskRows(address, {{made}});
    AskDrop(address, made);
    return rows;
  }
  static void ExpectSame(const QJTable& found, const QJTable& expected) {
    ASSERT_EQ(found.Rows(), expected.Rows());
    for (std::size_t i = 0; i < expected.Columns().size(); ++i) {
      const QJTabColumn &one = found.Columns()[i], &other = expected.Columns()[i];
      EXPECT_TRUE(std::ranges::equal(std::as_bytes(one.Numbers()), std::as_bytes(other.Numbers()))) << i;
      EXPECT_TRUE(one.Texts() == other.Texts() && std::ranges::equal(one.Ends(), other.Ends())) << i;
    }
  }
  // A merge limit, however high, forces hash aggregation.
  static Selection HashAggregated(Selection rows) {
    rows.by.mergeLimit = 1'000'000'000;
    return rows;
  }

  std::vector<Sale> sales;
};
INSTANTIATE_TEST_SUITE_P(Processes, ManyGroupsTest, kProcesses);

TEST_P(ManyGroupsTest, MatchHashAggregation) {
  constexpr std::uint32_t kByValue = flag::levelsByValue, kDown = flag::levelsDescending;
  const Grouping cases[] = {
      {.columns = {U"id"}, .withMissing = true},
      {.columns = {U"measure"}, .flags = kDown},
      {.columns = {U"name"}},
      {.columns = {U"id"}, .formats = {U"COMMA10."}},
      {.columns = {U"shop", U"day"}},
      {.columns = {U"shop", U"measure"}, .withMissing = true},
      {.columns = {U"day", U"name", U"id"}, .formats = {U"WEEKDATX3."}, .flags = kByValue | kDown},
      {.columns = {U"id", U"day"}, .formats = {U"COMMA10.", U"MONYY7."}, .flags = kByValue},
      {.columns = {U"shop", U"id"}, .flags = kDown, .flags2 = flag2::textsByLocale},
      {.columns = {U"offset", U"id"},
       .formats = {U"BEST2."},
       .flags = kByValue | kDown},  // asterisks for the smallest and largest values
      // Keys longer than a machine word.
      {.columns = {U"day", U"shop", U"day", U"shop", U"day", U"shop", U"day"}},
  };
  const Text units[] = {U"units"};
  const AggregateRequest query{.items = {{U"units", aggregator::sum}}};
  for (const Grouping& by : cases) {
    SCOPED_TRACE(&by - cases);
    const Selection rows{"SALES", U"units ne 4", {U"offset"}, U"offset = day - 500;", by};
    const QJTable sorted = Fetch(AskAggregateTable(address, rows, query));
    ASSERT_GT(sorted.Rows(), 100'000u);
    const std::vector<GroupStatistics> expected = AskGroupSummary(address, HashAggregated(rows), units);
    ASSERT_EQ(sorted.Rows(), expected.size());
    const std::size_t keys = by.columns.size();
    for (std::size_t row = 0; row < expected.size(); ++row) {
      for (std::size_t i = 0; i < keys; ++i) {
        ASSERT_EQ(sorted.Columns()[2 * i + 1].TextAt(row),
                  TrimRight(std::string_view(expected[row].keys[i])));
      }
      ASSERT_EQ(sorted.Columns()[2 * keys].Numbers()[row], expected[row].columns[0].sum);
    }
    // Grids merge these, and the smallest value for each text is found in the rows.
    const std::string made = AskSummaryTable(address, HashAggregated(rows), units);
    std::vector<Text> names;
    for (const QJTabColumn& column : sorted.Columns().first(2 * keys)) names.push_back(column.Name());
    ExpectSame(sorted, AskRows(address, {{made}, names}));
    AskDrop(address, made);
  }
}

TEST_P(ManyGroupsTest, MatchPercentilesAndDistinctCountsOfASimpleLoop) {
  std::map<double, std::multiset<double>> expected;
  for (const Sale& sale : sales) {
    if (!IsMissing(sale.id)) expected[sale.id].insert(sale.units);
  }
  const Selection rows{.table = "SALES", .by = {.columns = {U"id"}}};
  const Text units[] = {U"units"};
  const double largest[] = {100};
  const QJTable percentiles = Fetch(AskPercentileTable(address, rows, units, largest));
  const std::vector<DistinctInGroup> distinct = AskDistinct(address, rows, units);
  ASSERT_EQ(percentiles.Rows(), expected.size());
  ASSERT_EQ(distinct.size(), expected.size());
  std::size_t row = 0;
  for (const auto& [id, values] : expected) {
    ASSERT_EQ(percentiles.Columns()[0].Numbers()[row], id);
    ASSERT_EQ(percentiles.Columns()[4].Numbers()[row], *values.rbegin());
    ASSERT_EQ(TextToNumber(distinct[row].keys[0]), id);
    ASSERT_EQ(distinct[row].columns[0].distinct, std::ssize(std::set(values.begin(), values.end())));
    ++row;
  }
}

TEST_P(ManyGroupsTest, HaveThePercentilesOfHashAggregation) {
  const Text columns[] = {U"day", U"measure"};  // some groups have no day at all
  const double percentages[] = {75, 0, 50};
  const Selection rows{.table = "SALES", .by = {.columns = {U"id"}, .withMissing = true}};
  ExpectSame(Fetch(AskPercentileTable(address, rows, columns, percentages)),
             Fetch(AskPercentileTable(address, HashAggregated(rows), columns, percentages)));
}

TEST_P(ManyGroupsTest, AreSelectedByTheirOwners) {
  const Text units[] = {U"units"};
  const Selection rows{.table = "SALES",
                       .by = {.columns = {U"id"}, .order = {{U"units", true}}, .most = 200}};
  const auto keysOf = [&](const Selection& asked) {
    std::vector<std::string> keys;
    for (const GroupStatistics& group : AskGroupSummary(address, asked, units)) keys.push_back(group.keys[0]);
    return keys;
  };
  EXPECT_THAT(keysOf(rows), testing::AllOf(testing::SizeIs(200), testing::Eq(keysOf(HashAggregated(rows)))));
}

// Rows without a step don't count, and both zeros are equal.
TEST_P(ManyGroupsTest, ShowTheSmallestValuesOfTheirOwnRows) {
  AggregateRequest query{.items = {{U"units", aggregator::sum}}};
  query.Every(U"day", U"YEAR");
  query.steps.aggregateFlags |= AggregateParms::kNoFilling;
  const Text program = U"key = measure; if units = 0 and day > 0 then key = (0 - day) * 0;";
  const Selection rows{"SALES", {}, {U"key"}, program, {.columns = {U"key"}}};
  std::map<std::string, double> smallest;
  for (const Sale& sale : sales) {
    if (IsMissing(sale.day)) continue;
    const double key = sale.units == 0 && sale.day > 0 ? 0 : sale.measure;
    double& its = smallest.try_emplace(NumberToText(key, 12), key).first->second;
    its = std::min(its, key);
  }
  for (const Selection& asked : {rows, HashAggregated(rows)}) {
    const QJTable found = Fetch(AskAggregateTable(address, asked, query));
    ASSERT_GT(found.Rows(), smallest.size());
    for (const double key : found.Columns()[0].Numbers()) {
      ASSERT_EQ(key, smallest.at(NumberToText(key, 12)));
      ASSERT_FALSE(std::signbit(key));
    }
  }
}

// A window needs all steps of its group in one process.
TEST_P(ManyGroupsTest, KeepTimeSeriesTogether) {
  AggregateRequest query{.items = {{U"units", aggregator::sum}}};
  query.Every(U"day", U"DAY", U"DAY1000");
  query.steps.aggregateFlags |= AggregateParms::kNoFilling | AggregateParms::kWindowToDate;
  std::map<std::string, std::map<double, double>> expected;
  for (const Sale& sale : sales) {
    if (!sale.shop.empty() && !IsMissing(sale.day)) expected[sale.shop][sale.day] += sale.units;
  }
  for (auto& [shop, days] : expected) {
    double sum = 0;
    for (auto& [day, units] : days) units = sum += units;
  }
  const QJTable found = Fetch(AskAggregateTable(address, {.table = "SALES", .by = {{U"shop"}}}, query));
  std::size_t row = 0;
  const auto isAt = [&](const std::string& shop, double day) {
    return found.Columns()[0].TextAt(row) == shop && found.Columns()[2].Numbers()[row] == day;
  };
  for (const auto& [shop, days] : expected) {
    for (const auto& [day, units] : days) {
      while (row < found.Rows() && !isAt(shop, day)) ++row;  // skips steps that only windows reach
      ASSERT_LT(row, found.Rows());
      ASSERT_EQ(found.Columns()[4].Numbers()[row], units);
    }
  }
}

}  // namespace
}  // namespace zolt
