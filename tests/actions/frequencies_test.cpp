#include "client/frequencies.h"

#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <random>

#include "actions/stats/wire.h"
#include "client/rows.h"
#include "request/flags.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

struct SizedRow {
  std::string kind;
  double size, price;
};

class FrequenciesTest : public ServiceTest {
 protected:
  void Upload(const std::string& name, const std::vector<SizedRow>& rows) const {
    RowLayout layout;
    layout.AddChrVar(U"kind", 5);
    layout.AddNumVar(U"size");
    layout.AddNumVar(U"price");
    TableUpload upload(address, name, *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    RowWriter writer(layout);
    for (const SizedRow& row : rows) writer.Add(row.kind).Add(row.size).Add(row.price);
    if (!rows.empty()) upload.Send(writer.Take());
    upload.Finish();
  }
  static std::vector<SizedRow> MakeRows(int count) {
    std::mt19937 random(5);
    const char* const kinds[] = {"old", "new", "", "used"};
    std::vector<SizedRow> rows;
    for (int i = 0; i < count; ++i) {
      const auto size = static_cast<double>(random() % 8), price = static_cast<double>(random() % 1000) / 10;
      rows.push_back({kinds[random() % 4], random() % 9 ? size : kMissing, random() % 5 ? price : kMissing});
    }
    return rows;
  }
  static std::vector<std::string> Describe(const ColumnLevels& column) {
    std::vector<std::string> levels;
    for (const Level& level : column.levels) {
      const std::string_view text = TrimRight(std::string_view(level.text));
      const std::size_t begin = std::min(text.find_first_not_of(' '), text.size());
      levels.push_back(std::string(text.substr(begin)) + ":" + NumberToText(level.rows, 12));
    }
    return levels;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, FrequenciesTest, kProcesses);

TEST_P(FrequenciesTest, MatchASimpleLoop) {
  const std::vector<SizedRow> rows = MakeRows(20'000);
  Upload("T", rows);
  std::map<std::string, double> kinds;
  std::map<double, double> sizes;
  for (const SizedRow& row : rows) {
    if (row.price > 50 && !row.kind.empty()) ++kinds[row.kind];
    if (row.price > 50 && !IsMissing(row.size)) ++sizes[row.size];
  }
  const Text names[] = {U"KIND", U"size"};
  const auto found = AskFrequencies(address, {.table = "T", .where = U"price > 50"}, names);
  ASSERT_EQ(found.size(), 2u);
  std::vector<std::string> expected;
  for (const auto& [kind, count] : kinds) expected.push_back(kind + ":" + NumberToText(count, 12));
  EXPECT_EQ(Describe(found[0]), expected);
  expected.clear();
  for (const auto& [size, count] : sizes)
    expected.push_back(NumberToText(size, 12) + ":" + NumberToText(count, 12));
  EXPECT_EQ(Describe(found[1]), expected);
  EXPECT_EQ(found[1].name, U"size");
  EXPECT_TRUE(found[1].isNumeric);
  EXPECT_EQ(found[1].levels[3].value, 3);
}

TEST_P(FrequenciesTest, DistinguishLongTexts) {
  constexpr int kTexts = 3000;
  RowLayout layout;
  layout.AddChrVar(U"name", 21);
  TableUpload upload(address, "T", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  RowWriter writer(layout);
  for (int i = 0; i < 3 * kTexts; ++i) {
    const std::string number = std::to_string(10'000 + i % kTexts);
    writer.Add("begins " + number + " and ends");  // 21 characters
  }
  upload.Send(writer.Take());
  upload.Finish();
  const Text name[] = {U"name"};
  const ColumnLevels found = AskFrequencies(address, {"T"}, name).at(0);
  ASSERT_EQ(found.levels.size(), std::size_t{kTexts});
  for (const Level& level : found.levels) ASSERT_EQ(level.rows, 3) << level.text;
  EXPECT_EQ(found.levels[7].text, "begins 10007 and ends");
}

TEST_P(FrequenciesTest, AreSortedAsRequested) {
  Upload("T", {{"b", 10, 1}, {"a", 9, 1}, {"b", -1, 1}, {"", kMissing, 1}, {"b", 9, 1}});
  const Text size[] = {U"size"}, kind[] = {U"kind"}, coarse[] = {U"2.0"};
  const auto ask = [&](std::span<const Text> columns, Grouping by, std::span<const Text> formats = {}) {
    return Describe(AskFrequencies(address, {.table = "T", .by = by}, columns, formats).at(0));
  };
  EXPECT_THAT(ask(kind, {}), ElementsAre("a:1", "b:3"));
  EXPECT_THAT(ask(kind, {.withMissing = true}), ElementsAre(":1", "a:1", "b:3"));
  EXPECT_THAT(ask(kind, {.flags = flag::levelsDescending}), ElementsAre("b:3", "a:1"));
  EXPECT_THAT(ask(size, {}), ElementsAre("9:2", "-1:1", "10:1"));  // sorted as texts
  EXPECT_THAT(ask(size, {.flags = flag::levelsByValue}), ElementsAre("-1:1", "9:2", "10:1"));
  EXPECT_THAT(ask(size, {.flags = flag::levelsByValue | flag::levelsDescending}),
              ElementsAre("10:1", "9:2", "-1:1"));
  EXPECT_THAT(ask(size, {.withMissing = true, .flags = flag::levelsByValue}, coarse),
              ElementsAre(".:1", "-1:1", "9:2", "10:1"));
}

TEST_P(FrequenciesTest, ShowManyNumbersInBins) {
  std::vector<SizedRow> rows;
  for (int i = 0; i < 100; ++i) rows.push_back({"x", 0, i < 50 ? i / 10.0 : 50 + i / 10.0});
  Upload("T", rows);
  const Text price[] = {U"price"};
  const auto ask = [&](std::uint32_t flags) {
    return AskFrequencies(address, {.table = "T", .by = {.mergeLimit = 20, .bins = 6, .flags = flags}}, price)
        .at(0)
        .levels;
  };
  const std::vector<Level> bins = ask(0);
  ASSERT_EQ(bins.size(), 6u);
  double all = 0;
  for (const Level& bin : bins) all += bin.rows;
  EXPECT_EQ(all, 100);
  EXPECT_EQ(bins[2].rows, 0);
  EXPECT_LT(bins[0].value, bins[1].value);
  for (const Level& bin : ask(flag::withoutEmpty)) EXPECT_GT(bin.rows, 0);
}

TEST_P(FrequenciesTest, RefuseWhatTheyCannotCount) {
  Upload("T", {{"a", 1, 1}, {"b", 2, 1}});
  const Text unknown[] = {U"none"}, kind[] = {U"kind"};
  const auto statusOf = [&](std::span<const Text> columns, std::uint32_t flags2) {
    return StatusOfRequest(
        [&] { AskFrequencies(address, {.table = "T", .by = {.mergeLimit = 0, .flags2 = flags2}}, columns); });
  };
  EXPECT_EQ(statusOf(unknown, 0), ZOLT_E_VAR_NOT_FOUND);
  EXPECT_EQ(statusOf({}, 0), ZOLT_E_FORMAT_INVALID);
  EXPECT_EQ(statusOf(kind, 0), Status());
}

TEST_P(FrequenciesTest, OfTwoColumnsMatchASimpleLoop) {
  const std::vector<SizedRow> rows = MakeRows(20'000);
  Upload("T", rows);
  std::map<std::string, std::map<double, std::pair<double, double>>> expected;
  for (const SizedRow& row : rows) {
    if (row.kind.empty() || IsMissing(row.size) || IsMissing(row.price)) continue;
    auto& [n, sum] = expected[row.kind][row.size];
    ++n;
    sum += row.price;
  }
  const CrossTabRequest query{.rows = {.column = U"kind"},
                              .columns = {.column = U"size"},
                              .weight = U"price",
                              .statistics = 0x9,
                              .margins = 7};
  const auto tables = AskCrossTab(address, {"T"}, query);
  ASSERT_EQ(tables.size(), 1u);
  const CrossTabResult& table = tables[0];
  EXPECT_THAT(table.codes, ElementsAre(1, 8));
  ASSERT_EQ(table.rows.labels.size(), 3u);
  ASSERT_EQ(table.columns.labels.size(), 8u);
  double all = 0;
  for (std::size_t row = 0; row < 3; ++row) {
    const std::string kind(TrimRight(std::string_view(table.rows.labels[row])));
    double inRow = 0;
    for (std::size_t column = 0; column < 8; ++column) {
      EXPECT_EQ(table.columns.values[column], static_cast<double>(column));
      const auto& [n, sum] = expected[kind][static_cast<double>(column)];
      EXPECT_EQ(table.cells[0][row * 8 + column], n);
      EXPECT_NEAR(table.cells[1][row * 8 + column], sum, 1e-6);
      inRow += n;
    }
    EXPECT_EQ(table.rows.statistics[0][row], inRow);
    all += inRow;
  }
  EXPECT_EQ(table.totals[0][0], all);
  EXPECT_EQ(table.columns.statistics[1].size(), 8u);
}

TEST_P(FrequenciesTest, OfTwoColumnsAreReturnedByGroup) {
  Upload("T", {{"a", 1, 1}, {"a", 2, 1}, {"b", 3, 1}, {"b", 3, 2}, {"b", 1, 2}});
  const CrossTabRequest query{.rows = {.column = U"size"}, .columns = {.column = U"price"}};
  const auto ask = [&](std::uint32_t flags) {
    return AskCrossTab(address, {.table = "T", .by = {.columns = {U"kind"}, .flags = flags}}, query);
  };
  const auto tables = ask(0);
  ASSERT_EQ(tables.size(), 2u);
  EXPECT_THAT(tables[0].key, ElementsAre("a    "));
  EXPECT_THAT(tables[0].cells, ElementsAre(ElementsAre(1, 1)));
  EXPECT_THAT(tables[1].rows.values, ElementsAre(1, 3));
  EXPECT_THAT(tables[1].cells, ElementsAre(ElementsAre(0, 1, 1, 1)));

  const auto sparse = ask(flag::withoutEmpty);
  EXPECT_THAT(sparse[1].cells, ElementsAre(ElementsAre(1, 1, 1)));
  EXPECT_THAT(sparse[1].cellRows, ElementsAre(0, 1, 1));
  EXPECT_THAT(sparse[1].cellColumns, ElementsAre(1, 0, 1));

  const auto whole = ask(flag::allLevels);
  EXPECT_THAT(whole[0].rows.values, ElementsAre(1, 2, 3));
  EXPECT_THAT(whole[0].cells, ElementsAre(ElementsAre(1, 0, 1, 0, 0, 0)));
}

TEST_P(FrequenciesTest, OfTwoColumnsCanBeATable) {
  Upload("T", {{"a", 1, 1}, {"a", 2, 1}, {"b", 3, 1}, {"b", 3, 2}, {"b", 1, 2}});
  const auto ask = [&](const CrossTabRequest& query, std::uint32_t flags = 0) {
    const std::string made =
        AskCrossTabTable(address, {.table = "T", .by = {.columns = {U"kind"}, .flags = flags}}, query);
    const auto stream = OpenRows(address, {.rows = {made}, .order = {{U"kind"}}, .formatted = true});
    std::vector<std::string> rows;
    while (const char* const row = stream->Next()) {
      std::string& text = rows.emplace_back();
      for (const RowStream::Column& column : stream->Columns()) {
        const std::string_view value = RowStream::TextOf(row, column);
        (text += value.substr(std::min(value.find_first_not_of(' '), value.size()))) += '/';
      }
    }
    return rows;
  };
  const CrossTabRequest both{
      .rows = {.column = U"size"}, .columns = {.column = U"price"}, .weight = U"size", .statistics = 0x9};
  // The group, the indices of row and column, their values and the cell's statistics.
  EXPECT_THAT(ask(both), ElementsAre("a/a/1/1/1/1/1/1/1/1/", "a/a/2/1/2/2/1/1/1/2/", "b/b/1/1/1/1/1/1/0/./",
                                     "b/b/1/2/1/1/2/2/1/1/", "b/b/2/1/3/3/1/1/1/3/", "b/b/2/2/3/3/2/2/1/3/"));
  EXPECT_EQ(ask(both, flag::withoutEmpty).size(), 5u);
  EXPECT_THAT(ask({.columns = {.column = U"price", .bins = 1}}),
              ElementsAre("a/a/1/1.5/(1, 2]/2/", "b/b/1/1.5/(1, 2]/3/"));
}

// Many days are formatted as one year, and each cell contains other days of it. Levels without cells don't
// count.
TEST_P(FrequenciesTest, OfTwoColumnsHaveTheSmallestValueOfEachText) {
  std::vector<SizedRow> rows;
  for (int day = 0; day < 600; ++day) {
    rows.push_back({std::to_string(99 - day % 30), static_cast<double>(day), static_cast<double>(day)});
  }
  rows.front().kind = "";
  Upload("T", rows);
  const CrossTabRequest sides{.rows = {U"size", U"YEAR4."}, .columns = {U"kind"}};
  EXPECT_THAT(AskCrossTab(address, {"T"}, sides).at(0).rows.values, ElementsAre(1, 366));
  const Selection byYear{.table = "T", .by = {{U"price"}, {U"YEAR4."}}};
  const QJTable cells = AskRows(address, {{AskCrossTabTable(address, byYear, sides)}});
  EXPECT_EQ(cells.Columns()[0].Name(), U"price");
  EXPECT_THAT(cells.Columns()[0].Numbers(), testing::Each(testing::AnyOf(1, 366)));
}

TEST_P(FrequenciesTest, CrossTabsCanHaveOneColumnOrBins) {
  Upload("T", {{"a", 1, -5}, {"a", 2, 5}, {"b", 3, 6}, {"b", 3, 7}, {"b", 1, kMissing}});
  const auto side = AskCrossTab(address, {"T"}, {.columns = {.column = U"kind"}}).at(0);
  EXPECT_TRUE(side.rows.labels.empty());
  EXPECT_THAT(side.cells, ElementsAre(ElementsAre(2, 3)));

  // Two bins for negative and positive values.
  const auto bins =
      AskCrossTab(address, {"T"}, {.rows = {.column = U"price", .bins = 2}, .columns = {.column = U"kind"}})
          .at(0);
  EXPECT_THAT(bins.cells, ElementsAre(ElementsAre(1, 0, 1, 2)));
  // Bins with the same label stay separate.
  const auto narrow =
      AskCrossTab(address, {"T"}, {.rows = {.column = U"size", .format = U"1.0", .bins = 4}}).at(0);
  EXPECT_GE(narrow.rows.labels.size(), 3u);
  // Memory must not depend on the number of bins, only on the rows in them.
  const auto most = AskCrossTab(address, {"T"}, {.rows = {.column = U"size", .bins = 2'000'000'000}}).at(0);
  EXPECT_THAT(most.cells, ElementsAre(ElementsAre(2, 1, 2)));
  EXPECT_TRUE(
      AskCrossTab(address, {.table = "T", .where = U"price = ."}, {.rows = {.column = U"price", .bins = 2}})
          .empty());
  const auto nothing =
      AskCrossTab(address, {.table = "T", .where = U"size = 9"}, {.rows = {.column = U"kind"}, .margins = 7});
  ASSERT_EQ(nothing.size(), 1u);
  EXPECT_THAT(nothing[0].totals, ElementsAre(ElementsAre(0)));
}

TEST_P(FrequenciesTest, AreTestedForIndependence) {
  std::vector<SizedRow> rows;
  for (int i = 0; i < 20; ++i) rows.push_back({i < 10 ? "a" : "b", i < 10 ? 1.0 : 2.0, 1});
  Upload("T", rows);
  const Selection selection{.table = "T", .by = {.flags2 = flag2::measures | flag2::tests}};
  const auto table =
      AskCrossTab(address, selection, {.rows = {.column = U"kind"}, .columns = {.column = U"size"}}).at(0);
  ASSERT_EQ(table.measures.size(), 13u);
  EXPECT_EQ(FieldText(table.measures[0].name), U"Gamma");
  EXPECT_EQ(table.measures[0].value, 1);
  EXPECT_EQ(table.measures[0].errorOrFreedom, 0);
  EXPECT_EQ(table.measures[0].lower, 1);
  EXPECT_EQ(FieldText(table.measures[11].name), U"Chi-Square");
  EXPECT_EQ(table.measures[11].value, 20);
  EXPECT_EQ(table.measures[11].errorOrFreedom, 1);
  EXPECT_NEAR(table.measures[11].probability, 7.744e-06, 1e-9);
  EXPECT_TRUE(AskCrossTab(address, selection, {.columns = {.column = U"kind"}}).at(0).measures.empty());
}

TEST_P(FrequenciesTest, CrossTabsLoseNeitherOtherGroupsNorLargeValues) {
  constexpr int kLevels = 47'000;  // more cells than clients can count
  Column group{U"group", {1}}, x{U"x", {0}}, y{U"y", {0}}, weight{U"weight", {1e200}};
  for (int i = 0; i < kLevels; ++i) {
    group.values.push_back(2);
    x.values.push_back(i), y.values.push_back(i), weight.values.push_back(1);
  }
  AddTable("T", {group, x, y, weight});
  const auto tables = AskCrossTab(address, {.table = "T", .by = {.columns = {U"group"}}},
                                  {.rows = {.column = U"x"},
                                   .columns = {.column = U"y"},
                                   .weight = U"weight",
                                   .statistics = statistic::max});
  ASSERT_THAT(tables, testing::SizeIs(2));
  EXPECT_EQ(tables[0].cells.at(0), std::vector{1e200});
  EXPECT_TRUE(tables[1].rows.labels.empty());
  // The number of bins is chosen by the values.
  EXPECT_GT(AskCrossTab(address, {"T"}, {.rows = {.column = U"x", .bins = -5}}).at(0).rows.labels.size(), 1u);
}

}  // namespace
}  // namespace zolt
