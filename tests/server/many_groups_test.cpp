// Groups of hardly more than one row each: a grid must have the same results as a single process.
#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <string_view>

#include "client/administration.h"
#include "client/aggregates.h"
#include "client/changes.h"
#include "client/derived.h"
#include "client/distributions.h"
#include "client/groups.h"
#include "client/models.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "results/model_tables.h"
#include "tests/row_lines.h"
#include "tests/server/grid_fixture.h"
#include "tests/upload.h"

namespace zolt {
namespace {

// A checksum of rows that doesn't depend on their order.
struct Digest {
  std::size_t rows = 0, sum = 0;
  void Add(std::string_view row) {
    ++rows;
    sum += std::hash<std::string_view>()(row);
  }
  bool operator==(const Digest&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Digest& digest) { return out << digest.rows << " rows"; }

// A grouped request, and a function that sends it and summarizes the result.
struct Query {
  const char* name;
  std::function<Digest(const ServerAddress& address, const Selection& rows)> ask;
};

Digest Drop(const ServerAddress& address, const std::string& table, const std::vector<Text>& columns) {
  Digest digest;
  const auto rows = OpenRows(address, {.rows = {table}, .columns = columns});
  const std::size_t length = rows->Columns().back().offset + rows->Columns().back().width;
  while (const char* const row = rows->Next()) digest.Add({row, length});
  AskDrop(address, table);
  return digest;
}

const std::vector<Query> kQueries{
    {"sums",
     [](const ServerAddress& address, const Selection& rows) {
       return Drop(address, AskAggregateTable(address, rows, {.items = {{.column = U"b"}}}), {});
     }},
    {"summary",
     [](const ServerAddress& address, const Selection& rows) {
       const std::string made = AskSummaryTable(address, rows, std::array{Text(U"b")});
       return Drop(address, made, {U"key", U"key_f", U"_N_", U"_Sum_", U"_Min_", U"_Max_"});
     }},
    {"scores",
     [](const ServerAddress& address, const Selection& rows) {
       return Drop(address, AskGroupTable(address, rows, {.by = Ranking::Statistic, .score = U"b"}), {});
     }},
    {"percentiles",
     [](const ServerAddress& address, const Selection& rows) {
       return Drop(address, AskPercentileTable(address, rows, std::array{Text(U"b")}), {});
     }},
    {"distinct",
     [](const ServerAddress& address, const Selection& rows) {
       Digest digest;
       for (const DistinctInGroup& group : AskDistinct(address, rows, std::array{Text(U"b")})) {
         const DistinctValues& found = group.columns.at(0);
         digest.Add(group.keys.at(0) + std::to_string(found.distinct) + ' ' + std::to_string(found.missing));
       }
       return digest;
     }},
};

class ManyGroupsTest : public GridTest {
 protected:
  void Restart(int workers, const TestRows& rows) {
    general.reset();
    captains.clear();
    grids.clear();
    Start({.memoryPercent = 100}, workers);
    Upload(address, "T", rows);
  }
};

TEST_F(ManyGroupsTest, FindsTheSameSmallGroupsAsOneProcess) {
  // Enough for each process to switch to the algorithm for many groups.
  constexpr std::size_t kRows = 280'000;
  TestColumn key{U"key", {}}, text{U"text", {}}, high{U"high", {}}, low{U"low", {}}, b{U"b", {}};
  for (std::size_t i = 0; i < kRows; ++i) {
    const std::size_t number = i * 48271 % 250'007;
    const double hidden = i % 3 == 0 ? 1e-9 : 0;  // less than the text of the number shows
    key.values.push_back(i % 50 == 0 ? kMissing : static_cast<double>(number) + hidden);
    text.texts.push_back(i % 60 == 0 ? "" : "t" + std::to_string(number));
    high.values.push_back(static_cast<double>(number / 1000) / 4);
    low.values.push_back(static_cast<double>(number % 1000));
    b.values.push_back(i % 7 == 0 ? kMissing : static_cast<double>(i % 1000));
  }
  const TestRows rows({key, text, high, low, b});
  std::vector<Digest> expected;
  for (const int workers : {0, 1, 4}) {
    SCOPED_TRACE(workers);
    Restart(workers, rows);
    Selection byKind{"T"};
    byKind.by.columns = {U"kind"};
    byKind.by.withMissing = true;
    std::vector<Digest> found;
    const auto ask = [&](const Selection& some, const Query& query) {
      found.push_back(query.ask(address, some));
      EXPECT_GT(found.back().rows, 200'000u) << query.name;
    };
    const Selection byKey{.table = "T", .by = {.columns = {U"key"}}};
    for (const Query& query : kQueries) ask(byKey, query);
    const Query& sums = kQueries[0];
    ask({.table = "T", .where = U"low < 990", .by = {.columns = {U"key"}, .withMissing = true}}, sums);
    ask({.table = "T", .by = {.columns = {U"text"}}}, sums);
    ask({.table = "T", .by = {.columns = {U"high", U"low"}}}, sums);  // each column has few levels
    // One worker process has all rows.
    ask({.table = AskPartition(address, byKind), .by = {.columns = {U"key"}}}, sums);
    if (expected.empty()) expected = found;
    EXPECT_EQ(found, expected);
  }
}

// The estimates of each group with their standard errors.
using Models = std::map<double, std::vector<double>>;

void AddNumbers(const QJTable& estimates, std::size_t row, std::vector<double>& numbers) {
  for (const TextView column : {U"Estimate", U"StdErr"}) {
    numbers.push_back(Numbers(estimates, column).at(row));
  }
}

Models AskModels(const ServerAddress& address, const Selection& rows, const ModelRequest& query) {
  Models found;
  for (const ModelResult::Group& group : AskFitModel(address, rows, query).groups) {
    EXPECT_EQ(group.tables.size(), 1u);
    const double key = group.key.empty() ? 0 : std::stod(group.key);
    EXPECT_TRUE(found.empty() || found.rbegin()->first < key)
        << "The models must be in the order of their groups.";
    for (std::size_t row = 0; row < 2; ++row) AddNumbers(group.tables.at(0), row, found[key]);
  }
  return found;
}

// The same from a result table on the server.
Models AskModelTable(const ServerAddress& address, const Selection& rows, const ModelRequest& query) {
  const std::string made = AskFitModel(address, AsTable(rows), query).temporaryTables.at(0);
  const QJTable table = AskRows(address, {.rows = {made}, .columns = {U"group", U"Estimate", U"StdErr"}});
  AskDrop(address, made);
  const std::vector<double> keys = Numbers(table, U"group"), estimates = Numbers(table, U"Estimate"),
                            errors = Numbers(table, U"StdErr");
  Models found;
  for (std::size_t row = 0; row < keys.size(); ++row) {
    found[keys[row]].insert(found[keys[row]].end(), {estimates[row], errors[row]});
  }
  return found;
}

void ExpectNear(const Models& found, const Models& expected) {
  ASSERT_EQ(found.size(), expected.size());
  for (const auto& [key, numbers] : found) {
    ASSERT_TRUE(expected.contains(key)) << key;
    const std::vector<double>& its = expected.at(key);
    ASSERT_EQ(numbers.size(), its.size());
    for (std::size_t i = 0; i < its.size(); ++i) {
      ASSERT_NEAR(numbers[i], its[i], 1e-6 * std::abs(its[i])) << "group " << key;
    }
  }
}

// The result must not depend on the distribution of rows, nor on the processes that fit the models.
TEST_F(ManyGroupsTest, FitsTheSameModelsAsOneProcess) {
  constexpr std::size_t kRowsOfGroup = 40;
  for (const std::size_t models : {1200, 12'000}) {
    TestColumn group{U"group", {}}, x{U"x", {}}, event{U"event", {}};
    std::mt19937_64 random;
    const auto fraction = [&] { return static_cast<double>(random() >> 11) * 0x1p-53; };
    for (std::size_t i = 0; i < models * kRowsOfGroup; ++i) {
      group.values.push_back(i % 100 == 0 ? kMissing : static_cast<double>(i % models));
      x.values.push_back(fraction());
      event.values.push_back(fraction() < 0.2 + 0.6 * x.values.back());
    }
    const TestRows rows({group, x, event});
    std::map<std::int32_t, Models> expected;
    for (const int workers : {0, 3}) {
      SCOPED_TRACE(testing::Message() << models << " models, " << workers << " workers");
      Restart(workers, rows);
      Selection byGroup{"T"};
      byGroup.by.columns = {U"group"};
      for (const std::int32_t distribution : {Family::kNone, Family::kBinary}) {
        ModelRequest query{.response = U"event", .effects = {{U"x"}}};
        query.parameters.distribution = distribution;
        query.parameters.selectTables = model_table::parameterEstimates;
        const Models found = AskModels(address, byGroup, query);
        EXPECT_EQ(found.size(), models - models / 100);
        ExpectNear(AskModelTable(address, byGroup, query), found);
        expected.try_emplace(distribution, found);
        ExpectNear(found, expected[distribution]);
        // A group has the same model as if it were fitted alone.
        const Models alone = AskModels(address, {"T", U"group = 7"}, query);
        ExpectNear({{0, found.at(7)}}, alone);
      }
    }
  }
}

}  // namespace
}  // namespace zolt
