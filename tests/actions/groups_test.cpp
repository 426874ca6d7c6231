// Tables of groups, top groups and distinct counts, from one process and from grids.
#include "client/groups.h"

#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <limits>
#include <map>
#include <numeric>
#include <random>
#include <set>

#include "client/aggregates.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/distributions.h"
#include "client/frequencies.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "groups/group_scores.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// Checks counts of distinct values, lists of top values and tables of groups against results
// worked out by hand or with standard containers. A test uploads rows, sends a request that names
// the table, and has one of the Describe overloads turn the reply into short texts. For random
// rows, CountWithSets or a loop in the test builds the same texts, so their layout must stay in
// step with Describe. TopTest adds a small table, which its constructor uploads before each of its
// tests. The last tests store groups in a table and use its name to choose groups in further
// requests.
struct Row {
  std::string shop;
  double item, price;
};

class GroupsTest : public ServiceTest {
 protected:
  void Upload(const std::string& name, const std::vector<Row>& rows, TextView partitionBy = {},
              bool withLevels = false) const {
    RowLayout layout;
    layout.AddChrVar(U"shop", 5);
    layout.AddNumVar(U"item");
    layout.AddNumVar(U"price");
    UploadOptions options{.recordLength = static_cast<std::int32_t>(layout.RowLength()),
                          .withLevels = withLevels};
    if (!partitionBy.empty()) options.partitionBy = Text(partitionBy) + U'\0';
    TableUpload upload(address, name, *layout.Columns(), options);
    RowWriter writer(layout);
    for (const Row& row : rows) writer.Add(row.shop).Add(row.item).Add(row.price);
    if (!rows.empty()) upload.Send(writer.Take());
    upload.Finish();
  }
  static std::vector<Row> MakeRows(int count) {
    std::mt19937 random(11);
    const char* const shops[] = {"Bonn", "Oslo", "", "Rome"};
    std::vector<Row> rows;
    for (int i = 0; i < count; ++i) {
      // Both numbers are drawn even if a missing value then replaces them. Prices are eighths
      // below 625, which doubles hold exactly, so the sums of scores don't depend on the order of
      // adding.
      const auto item = static_cast<double>(random() % 900), price = static_cast<double>(random() % 5000) / 8;
      rows.push_back({shops[random() % 4], random() % 9 ? item : kMissing, random() % 5 ? price : kMissing});
    }
    return rows;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, GroupsTest, kProcesses);

// Returns the key text of an unformatted number.
std::string KeyText(double number) {
  // The number is written into a blank text of full width and keeps its padding in front. Thus
  // keys that CountWithSets sorts as texts are in numeric order.
  std::string text(kDecimalWidth, ' ');
  NumberToText(number, text);
  return text;
}

std::vector<std::string> Describe(const std::vector<DistinctInGroup>& groups) {
  std::vector<std::string> texts;
  for (const auto& [keys, columns] : groups) {
    std::string& text = texts.emplace_back();
    for (const std::string& key : keys) (text += TrimRight(std::string_view(key))) += '/';
    for (const DistinctValues& column : columns) {
      // The plus sign marks a count that reached its limit: "2+,1" means at least two values, and
      // one missing.
      text += std::to_string(column.distinct) + (column.isLimited ? "+," : ",") +
              std::to_string(column.missing) + ' ';
    }
  }
  return texts;
}

// Expected result, computed with sets: by the key that `keyOf` returns, or for all rows.
template <typename Key>
std::vector<std::string> CountWithSets(const std::vector<Row>& rows, Key keyOf) {
  // What one group contains. The sets drop duplicates and, as they compare with <, treat 0.0 and
  // -0.0 as one value. Missing values are counted in the order shop, item, price.
  struct Seen {
    std::set<std::string> shops;
    std::set<double> items, prices;
    std::int64_t missing[3] = {};
  };
  std::map<std::string, Seen> groups;
  for (const Row& row : rows) {
    // Without a key, the row belongs to no group. An empty key is different, as it stands for the
    // single group of all rows.
    const std::optional<std::string> key = keyOf(row);
    if (!key) continue;
    Seen& seen = groups[*key];
    // The casts give both arms the same type. A missing value is counted but doesn't enter a set.
    row.shop.empty() ? void(++seen.missing[0]) : void(seen.shops.insert(row.shop));
    IsMissing(row.item) ? void(++seen.missing[1]) : void(seen.items.insert(row.item));
    IsMissing(row.price) ? void(++seen.missing[2]) : void(seen.prices.insert(row.price));
  }
  std::vector<std::string> texts;
  for (const auto& [key, seen] : groups) {
    const std::size_t distinct[] = {seen.shops.size(), seen.items.size(), seen.prices.size()};
    std::string& text = texts.emplace_back(key);
    for (int i = 0; i < 3; ++i) {
      text += std::to_string(distinct[i]) + "," + std::to_string(seen.missing[i]) + ' ';
    }
  }
  return texts;
}

TEST_P(GroupsTest, CountDistinctValues) {
  const std::vector<Row> rows = MakeRows(20'000);
  Upload("SALES", rows);
  EXPECT_EQ(Describe(AskDistinct(address, {"SALES"})),
            CountWithSets(rows, [](const Row&) { return std::optional(std::string()); }));
  EXPECT_EQ(Describe(AskDistinct(address, {.table = "SALES", .by = {{U"shop"}}})),
            CountWithSets(rows, [](const Row& row) {
              return row.shop.empty() ? std::nullopt : std::optional(row.shop + "/");
            }));
  EXPECT_EQ(
      Describe(AskDistinct(address, {.table = "SALES", .where = U"item < 30", .by = {{U"shop", U"item"}}})),
      CountWithSets(rows, [](const Row& row) -> std::optional<std::string> {
        if (row.shop.empty() || IsMissing(row.item) || row.item >= 30) return {};
        return row.shop + "/" + KeyText(row.item) + "/";
      }));
}

// More groups than each thread can cache. Both zeros are one value.
TEST_P(GroupsTest, CountDistinctValuesOfManyGroups) {
  constexpr int kMany = 150'000;
  std::vector<Row> rows;
  for (const int part : {0, 1, 2}) {
    for (int i = 0; i < kMany; ++i) {
      // Over the three passes, an item gets the price 0, then -0.0 if it is odd or 1 if even, then
      // a missing price if it is divisible by 3 or else 0. Item 6 thus has two distinct prices and
      // a missing one, item 9 has one and a missing one.
      const double prices[] = {0, i % 2 ? -0.0 : 1, i % 3 ? 0 : kMissing};
      rows.push_back({"a", static_cast<double>(i), prices[part]});
    }
  }
  Upload("MANY", rows);
  const Text columns[] = {U"item", U"price"};
  for (const bool withMissing : {false, true}) {
    const Selection byItem{.table = "MANY", .by = {.columns = {U"item"}, .withMissing = withMissing}};
    const auto groups = AskDistinct(address, byItem, columns);
    ASSERT_EQ(groups.size(), kMany);
    for (std::size_t i = 0; i < groups.size(); ++i) {
      const bool isMissing = i % 3 == 0;
      // Groups come in numeric order, so group i is item i. ASSERT stops at the first difference
      // instead of reporting thousands.
      ASSERT_EQ(groups[i].columns[0].distinct, 1) << i;
      ASSERT_EQ(groups[i].columns[1].missing, isMissing) << i;
      // If missing values are requested, a missing price is one more distinct value, which makes 3
      // for item 6.
      ASSERT_EQ(groups[i].columns[1].distinct, (i % 2 ? 1 : 2) + (isMissing && withMissing)) << i;
    }
  }
}

TEST_P(GroupsTest, CountTextsWhereThereIsAFormat) {
  Upload("T",
         {{"a", 1.2, 0.0}, {"a", 1.3, -0.0}, {"b", 2, 5}, {"b", kMissing, 5}, {"b", MissingOfRank(3), 6}});
  // The only format belongs to item, and price has none. With 4.0, both 1.2 and 1.3 become 1, so
  // two texts are left of three numbers.
  const Text columns[] = {U"item", U"price"}, formats[] = {U"4.0"};
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns)), ElementsAre("3,2 3,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns, formats)), ElementsAre("2,2 3,0 "));
  const Text shop[] = {U"shop"};
  Upload("LONG", {{"abc", 1, 1}, {"abd", 1, 1}, {"b", 1, 1}});
  EXPECT_THAT(Describe(AskDistinct(address, {"LONG"}, shop)), ElementsAre("3,0 "));
  // One character gives a and b, two give ab and b, so there are two texts either way.
  for (const Text beginning : {U"$1.", U"$2."}) {
    EXPECT_THAT(Describe(AskDistinct(address, {"LONG"}, shop, {&beginning, 1})), ElementsAre("2,0 "));
  }
  // If missing keys are requested, each kind of missing value counts as a value.
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = {.withMissing = true}}, columns)),
              ElementsAre("5,2 3,0 "));
  // Reaching the limit sets the mark even if the count is exact, as for the two items of group a.
  // With a limit of 4 below, three values remain unmarked.
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = {{U"shop"}}}, columns, {}, 2)),
              ElementsAre("a/2+,0 1,0 ", "b/1,2 2+,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns, {}, 2)), ElementsAre("2+,2 2+,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns, {}, 4)), ElementsAre("3,2 3,0 "));
  Grouping byCount{.columns = {U"shop"}, .order = {{U"price", true}}};
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = byCount}, columns)),
              ElementsAre("b/1,2 2,0 ", "a/2,0 1,0 "));
  // The grouping column may also be counted.
  Grouping byKey{.columns = {U"shop"}, .order = {{U"shop", true}}};
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = byKey})),
              ElementsAre("b/1,0 1,2 2,0 ", "a/1,0 2,0 1,0 "));
}

// The columns of an uploaded table may overlap. Cached copies must be separate for each column.
TEST_P(GroupsTest, DistinguishOverlappingColumns) {
  qjVarList columns;
  // Both columns begin at the start of the record, so family is the first half of code. The
  // remaining four bytes of each record belong to no column.
  columns.AddVar(CharacterColumn(U"code", 4));
  columns.AddVar(CharacterColumn(U"family", 2));
  std::string rows;
  for (int i = 0; i < 30'000; ++i) rows += std::array{"ab1     ", "ab2     ", "cd      "}[i % 3];
  TableUpload upload(address, "T", columns, {.recordLength = 8});
  upload.Send(std::as_bytes(std::span(rows)));
  upload.Finish();
  // Later passes can meet copies cached by earlier ones. If the copy of one column were taken for
  // the other, no row would meet the condition below.
  for (int time = 0; time < 3; ++time) {
    EXPECT_EQ(AskNumRows(address, {"T", U"code = 'ab2' and family = 'ab'"}), 10'000);
    EXPECT_THAT(Describe(AskDistinct(address, {"T"})), ElementsAre("3,0 2,0 "));
  }
}

// Stored levels contain the texts of all rows, which can't be used for a selection.
TEST_P(GroupsTest, CountStoredLevels) {
  Upload("T", {{"ab", 1, 1}, {"ac", 1, 2}, {"b", 1, 3}, {"", 1, 3}, {"", 2, 3}}, {}, true);
  const Text columns[] = {U"shop", U"price"};
  // The limit of 2 shows in the price but not in the shop, whose stored levels already give the
  // full count of 3.
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns, {}, 2)), ElementsAre("3,2 2+,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = {.withMissing = true}}, columns)),
              ElementsAre("4,2 3,0 "));
  // The condition drops one row with an empty shop, which the levels still include. The shops must
  // be counted from the rows, so the limit applies and one missing value is left.
  EXPECT_THAT(Describe(AskDistinct(address, {"T", U"item = 1"}, columns, {}, 2)), ElementsAre("2+,1 2+,0 "));
  const Text beginnings[] = {U"$1."};
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns, beginnings)), ElementsAre("2,2 3,0 "));
}

// Returns the cells of each row.
std::vector<std::string> Describe(const QJTable& table) {
  std::vector<std::string> rows;
  for (std::size_t row = 0; row < table.Rows(); ++row) {
    std::string& text = rows.emplace_back();
    for (const QJTabColumn& column : table.Columns()) {
      // Numbers appear by value, while formatted keys are texts and keep their padding, as in "
      // 1".
      text += column.IsNumeric() ? NumberToText(column.Numbers()[row], 12) : std::string(column.TextAt(row));
      text += ' ';
    }
  }
  return rows;
}

TEST_P(GroupsTest, CountValuesInEachPartition) {
  const std::vector<Row> rows{{"a", 1, 10}, {"a", 2, 10},       {"a", 1, 20},
                              {"b", 1, 10}, {"b", 1, kMissing}, {"", 3, 10}};
  Upload("PARTS", rows, U"shop");
  const Text columns[] = {U"item", U"price"};
  // Values are counted within each partition and then added up. The items are 1 and 2 in a, 1 in b
  // and 3 in the empty shop, which makes 4, though the table has just three different items.
  EXPECT_THAT(Describe(AskPartitionDistinct(address, {"PARTS"}, columns)),
              ElementsAre("shop 3 0 ", "item 4 0 ", "price 4 1 "));
  // A limit adds a column, which is 1 where the count has reached the limit.
  EXPECT_THAT(Describe(AskPartitionDistinct(address, {"PARTS"}, columns, 4)),
              ElementsAre("shop 3 0 0 ", "item 4 0 1 ", "price 4 1 1 "));
  // The count of shops for an item is the number of partitions in which it occurs: item 1 is in a
  // and b.
  EXPECT_THAT(Describe(AskPartitionDistinct(address, {.table = "PARTS", .by = {{U"item"}}})),
              ElementsAre(KeyText(1) + " shop 2 0 ", KeyText(2) + " shop 1 0 ", KeyText(3) + " shop 1 0 "));
  EXPECT_THAT(Describe(AskPartitionDistinct(address, {"PARTS", U"item = 9"})), ElementsAre("shop 0 0 "));
  Connection connection(address);
  zolt::Ask(connection, action::partDistinct, {.table = "PARTS", .by = {{U"item"}}});
  QJPLIM_PART_DISTINCT_PARMS parameters{};
  parameters.maxGroups = 2;
  connection.Write(parameters);
  const StatusReply tooMany = connection.ReadStatus();
  EXPECT_EQ(tooMany.status, ZOLT_W_GROUP_LIMIT);
  EXPECT_EQ(ToUtf8(tooMany.message), "The request failed, because it reached its limit of 2 groups.");
  const Selection byShop{.table = "PARTS", .by = {.flags = flag::byPartition}};
  // As a key, the empty shop is missing, so its partition forms no group here, although it was
  // counted above.
  EXPECT_THAT(Describe(AskDistinct(address, byShop, columns)), ElementsAre("a/2,0 2,0 ", "b/1,0 1,1 "));
  Upload("WHOLE", rows);
  EXPECT_THROW(AskPartitionDistinct(address, {"WHOLE"}), RequestFailed);
  AddTable("REGIONS", {{U"region", {}, {"", "", "Northern"}}, {U"k", {1, 2, 2}}});
  const std::string regions = AskPartition(address, {.table = "REGIONS", .by = {{U"k"}}});
  EXPECT_THAT(Describe(AskPartitionDistinct(address, {regions})), ElementsAre("k 2 0 "));
}

TEST_P(GroupsTest, HaveNoValuesWithoutRows) {
  Upload("EMPTY", {});
  // Without grouping there is still one entry, with zeros. With grouping there are no keys and
  // hence no entries.
  EXPECT_THAT(Describe(AskDistinct(address, {"EMPTY"})), ElementsAre("0,0 0,0 0,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "EMPTY", .by = {{U"shop"}}})), ElementsAre());
}

class TopTest : public GroupsTest {
 protected:
  // The empty shop and the missing price are there to be left out of results. The prices then add
  // up to 30 for a, 5 for b, 1 for c and 40 for d, on which many expectations below rest.
  TopTest() {
    Upload(
        "T",
        {{"a", 1, 10}, {"a", 2, 20}, {"b", 3, 5}, {"c", 4, 1}, {"c", 5, kMissing}, {"d", 6, 40}, {"", 7, 9}});
  }
  // Joins the tables of all columns into one list. For each column these are the largest values,
  // the smallest values and a summary, but a list without values has no table.
  std::vector<std::vector<std::string>> Ask(const TopValuesRequest& query) const {
    std::vector<std::vector<std::string>> tables;
    for (const auto& [name, lists] : AskTop(address, {"T"}, query)) {
      for (const QJTable& table : lists) tables.push_back(Describe(table));
    }
    return tables;
  }
};
// A derived fixture is a suite of its own, so TopTest isn't covered by the line for GroupsTest.
INSTANTIATE_TEST_SUITE_P(Processes, TopTest, kProcesses);

TEST_P(TopTest, ListsBothEnds) {
  // Ranks count from the largest value in both lists, so the smallest of four has rank 4. The
  // Topkmisc line gives the number of distinct values, a mark for ties cut at the upper and at the
  // lower end, and the score of the values in neither list, which is missing without a ranking.
  EXPECT_THAT(Ask({.columns = {U"shop"}, .largest = 2, .smallest = 1}),
              ElementsAre(ElementsAre("Topk 1 d ", "Topk 2 c "), ElementsAre("Topk 4 a "),
                          ElementsAre("Topkmisc 4 0 0 . ")));
  // Every value is in one of the lists.
  EXPECT_THAT(Ask({.columns = {U"shop"}, .largest = 9, .smallest = 3}),
              ElementsAre(ElementsAre("Topk 1 d "), ElementsAre("Topk 2 c ", "Topk 3 b ", "Topk 4 a "),
                          ElementsAre("Topkmisc 4 0 0 . ")));
  EXPECT_THAT(Ask({.columns = {U"item"}, .largest = 0, .smallest = 2}),
              ElementsAre(ElementsAre("Topk 6 2 ", "Topk 7 1 "), ElementsAre("Topkmisc 7 0 0 . ")));
}

TEST_P(TopTest, ListsTheEndsOfManyNumbers) {
  std::vector<Row> rows = MakeRows(20'000);
  for (const double number : {0.0, -0.0, MissingOfRank(3)}) rows.push_back({"a", 1, number});
  Upload("MANY", rows);
  std::set<double> set;
  for (const Row& row : rows) {
    if (!IsMissing(row.price)) set.insert(row.price);
  }
  const std::vector<double> numbers(set.begin(), set.end());
  const std::size_t count = numbers.size();
  const auto expect = [&](std::size_t smallest, std::size_t largest) {
    std::vector<std::vector<std::string>> tables(2);
    // Since numbers are ascending, index count - 1 has rank 1 and index 0 has rank count.
    const auto line = [&](std::size_t i) {
      return "Topk " + NumberToText(static_cast<double>(count - i), 12) + " " + NumberToText(numbers[i], 12) +
             " ";
    };
    // The decrement follows the comparison, so this visits count - 1 down to count - largest. The
    // unsigned index never has to go below 0 inside the loop.
    for (std::size_t i = count; i-- > count - largest;) tables[0].push_back(line(i));
    for (std::size_t i = smallest; i-- > 0;) tables[1].push_back(line(i));
    std::erase(tables, std::vector<std::string>());
    tables.push_back({"Topkmisc " + std::to_string(count) + " 0 0 . "});
    return tables;
  };
  const auto ask = [&](std::int32_t smallest, std::int32_t largest) {
    std::vector<std::vector<std::string>> tables;
    const TopValuesRequest query{.columns = {U"price"}, .largest = largest, .smallest = smallest};
    const TopValues found = AskTop(address, {"MANY"}, query).at(0);
    for (const QJTable& table : found.tables) tables.push_back(Describe(table));
    return tables;
  };
  EXPECT_EQ(ask(3, 10), expect(3, 10));
  EXPECT_EQ(ask(2000, 0), expect(2000, 0));
  EXPECT_EQ(ask(1000, 1'000'000'000), expect(1000, count - 1000));
}

TEST_P(TopTest, RanksManyValuesByTheirScores) {
  const std::vector<Row> rows = MakeRows(20'000);
  Upload("MANY", rows);
  for (const Ranking& ranking : {Ranking{.by = Ranking::Rows}, Ranking{Ranking::Statistic, {}, U"item"}}) {
    const bool isByRows = ranking.by == Ranking::Rows;
    std::map<double, double> scores;
    for (const Row& row : rows) {
      // A missing item adds nothing but still creates the score, so a price whose items are all
      // missing takes part with 0.
      if (!IsMissing(row.price)) scores[row.price] += isByRows ? 1 : IsMissing(row.item) ? 0 : row.item;
    }
    std::vector<std::pair<double, double>> order;
    for (const auto& [price, score] : scores) order.push_back({score, price});
    // Pairs compare by score, then by price. Among equal scores the larger price comes first, and
    // the service must break ties in the same way.
    std::ranges::sort(order, std::greater());
    std::vector<std::string> best;
    double others = 0;
    for (std::size_t i = 0; i < order.size(); ++i) {
      const auto& [score, price] = order[i];
      if (i >= 20) others += score;
      if (i < 20) {
        best.push_back("Topk " + std::to_string(i + 1) + " " + NumberToText(price, 12) + " " +
                       NumberToText(score, 12) + " ");
      }
    }
    // If the scores at ranks 20 and 21 are equal, the list ends within a tie, and the first mark
    // is 1.
    const bool isCut = order[19].first == order[20].first;
    const TopValues found =
        AskTop(address, {"MANY"}, {.columns = {U"price"}, .largest = 20, .ranking = ranking}).at(0);
    EXPECT_EQ(Describe(found.tables.at(0)), best);
    EXPECT_THAT(Describe(found.tables.at(1)),
                ElementsAre("Topkmisc " + std::to_string(order.size()) + (isCut ? " 1 0 " : " 0 0 ") +
                            NumberToText(others, 12) + " "));
  }
}

TEST_P(TopTest, RanksByRowsAndKeepsThoseThatAreTied) {
  const Ranking byRows{.by = Ranking::Rows};
  // Shops a and c both have two rows, and the larger text comes first. As a is cut off, the mark
  // is 1, and the others have 2 + 1 + 1 = 4 rows. With ties = 2 below, a joins the list and the
  // mark is gone.
  EXPECT_THAT(Ask({.columns = {U"shop"}, .largest = 1, .ranking = byRows}),
              ElementsAre(ElementsAre("Topk 1 c 2 "), ElementsAre("Topkmisc 4 1 0 4 ")));
  EXPECT_THAT(Ask({.columns = {U"shop"}, .largest = 1, .ties = 2, .ranking = byRows}),
              ElementsAre(ElementsAre("Topk 1 c 2 ", "Topk 2 a 2 "), ElementsAre("Topkmisc 4 0 0 2 ")));
  // The items serve as frequencies: c has 4 + 5 = 9, d has 6, a and b have 3 each. At the lower
  // end a is listed and b is cut, which sets the second mark, and b and d leave 9 for the others.
  const Ranking byItems{.by = Ranking::Rows, .weight = U"item"};
  EXPECT_THAT(
      Ask({.columns = {U"shop"}, .largest = 1, .smallest = 1, .ranking = byItems}),
      ElementsAre(ElementsAre("Topk 1 c 9 "), ElementsAre("Topk 4 a 3 "), ElementsAre("Topkmisc 4 0 1 9 ")));
}

// Rows without a price don't count.
TEST_P(TopTest, RanksByAStatistic) {
  // The last number of the summary is the same statistic for the other shops. For b with 5 and c
  // with 1 it is the sum 6, the mean 3, the minimum 1 or the maximum 5.
  const auto ask = [&](std::int32_t statistic, Text weight = {}) {
    return Ask(
        {.columns = {U"shop"}, .largest = 2, .ranking = {Ranking::Statistic, weight, U"price", statistic}});
  };
  EXPECT_THAT(ask(0),
              ElementsAre(ElementsAre("Topk 1 d 40 ", "Topk 2 a 30 "), ElementsAre("Topkmisc 4 0 0 6 ")));
  EXPECT_THAT(ask(ScoreRule::Mean),
              ElementsAre(ElementsAre("Topk 1 d 40 ", "Topk 2 a 15 "), ElementsAre("Topkmisc 4 0 0 3 ")));
  EXPECT_EQ(ask(ScoreRule::Sum | ScoreRule::Mean), ask(ScoreRule::Mean));
  EXPECT_THAT(ask(ScoreRule::Minimum, U"item"),
              ElementsAre(ElementsAre("Topk 1 d 40 ", "Topk 2 a 10 "), ElementsAre("Topkmisc 4 0 0 1 ")));
  EXPECT_THAT(ask(ScoreRule::Maximum, U"item"),
              ElementsAre(ElementsAre("Topk 1 d 40 ", "Topk 2 a 20 "), ElementsAre("Topkmisc 4 0 0 5 ")));
  // Each price is multiplied by its item: d has 6 * 40 = 240, a has 10 + 40 = 50, and the others
  // have 15 + 4 = 19.
  EXPECT_THAT(ask(0, U"item"),
              ElementsAre(ElementsAre("Topk 1 d 240 ", "Topk 2 a 50 "), ElementsAre("Topkmisc 4 0 0 19 ")));
}

TEST_P(TopTest, HasNoSumOfOppositeInfinities) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // Group 1 adds infinities of both signs, which has no defined result. Its score must be missing
  // and come after the infinite sum of group 2.
  AddTable("I", {{U"g", {1, 1, 1, 2, 2}}, {U"x", {kInfinity, -kInfinity, 5, kInfinity, 5}}});
  const GroupsRequest bySum{.ranking = {.by = Ranking::Statistic, .score = U"x"}};
  const QJTable best = AskGroups(address, {.table = "I", .by = {{U"g"}}}, bySum).best;
  const auto scores = best.Columns().back().Numbers();
  ASSERT_EQ(scores.size(), 2u);
  EXPECT_EQ(scores[0], kInfinity);
  EXPECT_TRUE(IsMissing(scores[1]));
}

TEST_P(TopTest, SkipsInfiniteNumbersWithoutFrequency) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // The infinite numbers have the frequency 0, and multiplying the two would give NaN. Without
  // them, group 1 has the sum 6 and the mean 3, and group 2 has 4 for both, so the statistic
  // decides which group comes first.
  AddTable("I", {{U"g", {1, 1, 2, 2}}, {U"x", {kInfinity, 3, 4, -kInfinity}}, {U"w", {0, 2, 1, 0}}});
  for (const std::int32_t statistic : {ScoreRule::Sum, ScoreRule::Mean}) {
    const Ranking byItems{Ranking::Statistic, U"w", U"x", statistic};
    const QJTable best = AskGroups(address, {.table = "I", .by = {{U"g"}}}, {.ranking = byItems}).best;
    const auto scores = best.Columns().back().Numbers();
    const std::vector<double> expected =
        statistic == ScoreRule::Sum ? std::vector{6.0, 4.0} : std::vector{4.0, 3.0};
    EXPECT_EQ(std::vector(scores.begin(), scores.end()), expected);
  }
}

// The limit for ties can be any number. Values that were buffered as possible ties are moved to the other
// list or dropped.
TEST_P(TopTest, HandlesTiesAmongManyValues) {
  constexpr int kMany = 400'000;
  std::vector<double> values(kMany);
  std::iota(values.begin(), values.end(), 1);
  AddTable("MANY", {{U"x", values}});
  const TopValuesRequest query{.columns = {U"x"},
                               .largest = 2,
                               .smallest = 1,
                               .ties = 1'000'000,
                               .ranking = {Ranking::Statistic, {}, U"x"}};
  const TopValues found = AskTop(address, {"MANY"}, query).at(0);
  ASSERT_EQ(found.tables.size(), 3u);
  EXPECT_THAT(Describe(found.tables[0]), ElementsAre("Topk 1 400000 400000 ", "Topk 2 399999 399999 "));
  EXPECT_THAT(Describe(found.tables[1]), ElementsAre("Topk 400000 1 1 "));
  // The numbers from 1 to 400,000 add up to 80,000,200,000. Without the listed 400,000, 399,999
  // and 1, this leaves 79,999,400,000.
  EXPECT_THAT(Describe(found.tables[2]), ElementsAre("Topkmisc 400000 0 0 79999400000 "));
}

TEST_P(TopTest, CombinesColumns) {
  const auto lists =
      AskTop(address, {"T"}, {.columns = {U"shop", U"item"}, .areTogether = true, .largest = 2});
  ASSERT_EQ(lists.size(), 1u);
  EXPECT_EQ(lists[0].name, U"shop*item");
  // Pairs are ordered by shop and then by item, so d with 6 precedes c with 5, and c with 4 is no
  // longer listed.
  EXPECT_THAT(Describe(lists[0].tables[0]), ElementsAre("Topk 1 d 6 ", "Topk 2 c 5 "));
  EXPECT_EQ(AskTop(address, {"T"}, {}).size(), 3u);  // a list for each column
  const TopValuesRequest endless{.columns = std::vector<Text>(1001, U"shop"), .areTogether = true};
  EXPECT_EQ(StatusOfRequest([&] { AskTop(address, {"T"}, endless); }), ZOLT_E_NO_MEMORY);
}

// Texts of wide columns are stored with their actual length, which must not affect the result.
TEST_P(TopTest, DistinguishesTextsOfWideColumns) {
  RowLayout layout;
  layout.AddChrVar(U"wide", 5000);
  layout.AddChrVar(U"narrow", 50);
  layout.AddNumVar(U"item");
  TableUpload upload(address, "WIDE", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  RowWriter writer(layout);
  std::mt19937 random(5);
  for (int i = 0; i < 3000; ++i) {
    std::string text = std::to_string(random() % 900);
    // Some texts get blanks and a tab at their end. A tab sorts before a blank, so "12" padded
    // with blanks belongs after "12" with a tab, though it is shorter. Putting the shorter text
    // first would be wrong here.
    if (random() % 3 == 0) text.append(random() % 3, ' ') += random() % 2 ? "\t" : "more";
    if (random() % 50 == 0) text.clear();
    // This fills the narrow column completely, with a difference only in the last character.
    if (random() % 50 == 0) text.assign(50, 'x').back() = static_cast<char>('a' + random() % 5);
    writer.Add(text).Add(text).Add(static_cast<double>(random() % 4));
  }
  upload.Send(writer.Take());
  upload.Finish();

  // Collects the results of many kinds of request for one column. The narrow column holds the same
  // texts and serves as the reference for the wide one.
  const auto describe = [&](const Text& column) {
    std::vector<std::string> all;
    const auto add = [&](const std::vector<std::string>& some) {
      all.insert(all.end(), some.begin(), some.end());
    };
    for (const bool withMissing : {false, true}) {
      const Selection rows{.table = "WIDE", .by = {.withMissing = withMissing}};
      const Selection byItem{.table = "WIDE", .by = {.columns = {U"item"}, .withMissing = withMissing}};
      add(Describe(AskDistinct(address, rows, std::vector{column})));
      add(Describe(AskDistinct(address, byItem, std::vector{column})));
      const Selection byText{.table = "WIDE",
                             .by = {.columns = {column, U"item"}, .withMissing = withMissing}};
      add(Describe(
          AskGroups(address, byText, {.ranking = {.by = Ranking::Rows}, .lowestKey = {"2", "1"}}).best));
      for (const bool areTogether : {false, true}) {
        const TopValuesRequest query{.columns = {column, U"item"},
                                     .areTogether = areTogether,
                                     .largest = 700,
                                     .smallest = 700,
                                     .ranking = {.by = Ranking::Rows}};
        for (const auto& [name, tables] : AskTop(address, rows, query)) {
          for (const QJTable& table : tables) add(Describe(table));
        }
      }
    }
    const auto mode = AskAggregates(address, {"WIDE"}, {.items = {{column, aggregator::mode}}});
    all.emplace_back(mode.at(0).Columns().back().TextAt(0));
    return all;
  };
  EXPECT_EQ(describe(U"wide"), describe(U"narrow"));
}

TEST_P(TopTest, ListsTheBestGroups) {
  const Selection rows{.table = "T", .by = {{U"shop"}}};
  const auto ask = [&](const GroupsRequest& query) { return Describe(AskGroups(address, rows, query).best); };
  const Ranking byPrice{.by = Ranking::Statistic, .score = U"price"};
  EXPECT_THAT(ask({.ranking = byPrice, .most = 3}), ElementsAre("1 d 40 ", "2 a 30 ", "3 b 5 "));
  // The three lowest scores, numbered from the highest among them, so that the last line has rank
  // 1.
  EXPECT_THAT(ask({.ranking = byPrice, .most = 3, .areLargest = false}),
              ElementsAre("3 c 1 ", "2 b 5 ", "1 a 30 "));
  EXPECT_THAT(ask({.ranking = byPrice, .lowestScore = 5, .highestScore = 30}),
              ElementsAre("1 a 30 ", "2 b 5 "));
  // Without a ranking, groups are ordered by key, from the largest down. The bounds include b and
  // c themselves, as the score bounds above include 5 and 30.
  EXPECT_THAT(ask({.lowestKey = {"b"}, .highestKey = {"c"}}), ElementsAre("1 c ", "2 b "));
  // Score bounds only apply if there are scores.
  EXPECT_THAT(ask({.most = 1, .lowestScore = 5}), ElementsAre("1 d "));
  // The count covers all groups, not just the one that is listed.
  EXPECT_EQ(AskGroups(address, rows, {.most = 1}).count, 4);
}

// If several values have the same text, the smallest one of the group is stored.
TEST_P(GroupsTest, StoreTheirSmallestValuesInTables) {
  // Group a keeps 1.2, although for the same text b has 1.1 and the row with an empty shop has
  // 0.9.
  Upload("T", {{"a", 1.3, 0}, {"b", 1.1, 0}, {"a", 1.2, 0}, {"", 0.9, 0}});
  const std::string groups =
      AskGroupTable(address, {.table = "T", .by = {{U"shop", U"item"}, {U"", U"4.0"}}}, {});
  EXPECT_THAT(Describe(AskRows(address, {.rows = {groups}, .order = {{U"shop"}}})),
              ElementsAre("a a 1.2    1 ", "b b 1.1    1 "));
}

TEST_P(GroupsTest, KeepTheirOrderWhenSelectedByATable) {
  Upload("T", {{"a", 0, 1}, {"a", 40, 1}, {"a", 100, 1}, {"b", 10, 1}, {"b", 9, 1}});
  const auto keysOf = [&](const Grouping& by) {
    std::vector<std::string> keys;
    for (const GroupStatistics& group : AskGroupSummary(address, {.table = "T", .by = by})) {
      keys.push_back(group.keys.at(0));
    }
    return keys;
  };
  const auto expect = [&](const Text& format, const std::vector<std::string>& keys) {
    const Grouping by{{U"item"}, {format}};
    EXPECT_EQ(keysOf(by), keys);
    EXPECT_EQ(keysOf({.chosen = {AskGroupTable(address, {.table = "T", .by = by}, {})}}), keys);
  };
  // Days 0, 9 and 10 are in January 1960, 40 is in February and 100 in April. Formatted keys are
  // ordered by their texts, so APR comes first. Without a format, the numbers decide.
  expect(U"MONYY7.", {"APR1960", "FEB1960", "JAN1960"});
  expect({}, {KeyText(0), KeyText(9), KeyText(10), KeyText(40), KeyText(100)});
}

TEST_P(TopTest, CanBeUsedToSelectGroups) {
  const std::string groups = AskGroupTable(address, {.table = "T", .by = {{U"shop"}}},
                                           {.by = Ranking::Statistic, .score = U"price"});
  EXPECT_THAT(Describe(AskRows(address, {.rows = {groups}, .order = {{U"shop"}}})),
              ElementsAre("a a 30 ", "b b 5 ", "c c 1 ", "d d 40 "));
  Upload("OTHER", {{"a", 1, 7}, {"d", 1, 8}, {"d", 2, 9}, {"x", 1, 1}});
  const auto summarize = [&](const std::string& table, Grouping::Chosen chosen) {
    std::vector<std::string> texts;
    const Text price[] = {U"price"};
    for (const auto& [keys, columns] :
         AskGroupSummary(address, {.table = table, .by = {.chosen = chosen}}, price)) {
      texts.push_back(std::string(TrimRight(std::string_view(keys.at(0)))) +
                      NumberToText(columns.at(0).sum, 12));
    }
    return texts;
  };
  // The number says how many groups to take by their stored scores, and false takes them from the
  // lower end. The result is ordered by key, not by score.
  EXPECT_THAT(summarize("T", {groups, 2}), ElementsAre("a30", "d40"));
  EXPECT_THAT(summarize("T", {groups, 1, false}), ElementsAre("c1"));
  // The choice comes from the scores of T, but the sums from the rows of OTHER, where d has 8 + 9
  // = 17. Shop c has no rows there, so choosing it gives no groups.
  EXPECT_THAT(summarize("OTHER", {groups, 2}), ElementsAre("a7", "d17"));
  EXPECT_THAT(summarize("OTHER", {groups, 1, false}), ElementsAre());
  const Text item[] = {U"item"};
  const Selection best{.table = "OTHER", .by = {.chosen = {groups, 1}}};
  EXPECT_THAT(Describe(AskDistinct(address, best, item)), ElementsAre("d/2,0 "));
  const Text price[] = {U"price"};
  const double ends[] = {0, 100};
  std::vector<double> values;
  for (const PercentileInGroup& each : AskPercentiles(address, best, price, ends)) {
    EXPECT_EQ(each.keys, std::vector<std::string>{"d    "});
    values.push_back(each.value);
  }
  EXPECT_THAT(values, ElementsAre(8, 9));
  std::vector<double> counts;
  const Selection both{.table = "OTHER", .by = {.chosen = {groups, 2}}};
  // The chosen groups restrict the rows but don't split this result. Item 1 occurs in a and in d,
  // item 2 only in d, and the row of x is left out.
  const auto tables = AskFrequencies(address, both, item);
  for (const Level& level : tables.at(0).levels) counts.push_back(level.rows);
  EXPECT_THAT(counts, ElementsAre(2, 1));  // for items 1 and 2
  std::vector<std::vector<double>> cells;
  // In contrast, the cross table comes once for each group: a has only item 1, d has items 1 and
  // 2.
  for (const CrossTabResult& table : AskCrossTab(address, both, {.rows = {U"item"}})) {
    cells.push_back(table.cells.at(0));
  }
  EXPECT_THAT(cells, ElementsAre(ElementsAre(1), ElementsAre(1, 1)));
}

}  // namespace
}  // namespace zolt
