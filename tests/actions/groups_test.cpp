// Tables of groups, the best groups and different values, as clients get them from one process and from
// grids.
#include "client/groups.h"

#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <random>
#include <set>

#include "host/api/missing.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

struct Row {
  std::string shop;
  double item, price;
};

class GroupsTest : public ServiceTest {
 protected:
  void Upload(const std::string& name, const std::vector<Row>& rows) const {
    RowLayout layout;
    layout.AddChrVar(U"shop", 5);
    layout.AddNumVar(U"item");
    layout.AddNumVar(U"price");
    TableUpload upload(address, name, *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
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
      const auto item = static_cast<double>(random() % 900), price = static_cast<double>(random() % 5000) / 8;
      rows.push_back({shops[random() % 4], random() % 9 ? item : kMissing, random() % 5 ? price : kMissing});
    }
    return rows;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, GroupsTest, kProcesses);

std::vector<std::string> Describe(const std::vector<DistinctInGroup>& groups) {
  std::vector<std::string> texts;
  for (const auto& [keys, columns] : groups) {
    std::string& text = texts.emplace_back();
    for (const std::string& key : keys) (text += TrimRight(std::string_view(key))) += '/';
    for (const DistinctValues& column : columns) {
      text += std::to_string(column.distinct) + (column.isLimited ? "+," : ",") +
              std::to_string(column.missing) + ' ';
    }
  }
  return texts;
}

// What sets find: for each shop that `isWanted` takes, or for all rows together.
template <typename Key>
std::vector<std::string> CountWithSets(const std::vector<Row>& rows, Key keyOf) {
  struct Seen {
    std::set<std::string> shops;
    std::set<double> items, prices;
    std::int64_t missing[3] = {};
  };
  std::map<std::string, Seen> groups;
  for (const Row& row : rows) {
    const std::optional<std::string> key = keyOf(row);
    if (!key) continue;
    Seen& seen = groups[*key];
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

TEST_P(GroupsTest, CountDifferentValuesAsSetsDo) {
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
        return row.shop + "/" + NumberToText(row.item, 12).insert(0, row.item < 10 ? 11 : 10, ' ') + "/";
      }));
}

TEST_P(GroupsTest, CountTextsWhereThereIsAFormat) {
  Upload("T",
         {{"a", 1.2, 0.0}, {"a", 1.3, -0.0}, {"b", 2, 5}, {"b", kMissing, 5}, {"b", MissingOfRank(3), 6}});
  const Text columns[] = {U"item", U"price"}, formats[] = {U"4.0"};
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns)), ElementsAre("3,2 3,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {"T"}, columns, formats)), ElementsAre("2,2 3,0 "));
  // Each kind of missing value is a value then.
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = {.withMissing = true}}, columns)),
              ElementsAre("5,2 3,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = {{U"shop"}}}, columns, {}, 2)),
              ElementsAre("a/2+,0 1,0 ", "b/1,2 2+,0 "));
  Grouping byCount{.columns = {U"shop"}, .order = {{U"price", true}}};
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "T", .by = byCount}, columns)),
              ElementsAre("b/1,2 2,0 ", "a/2,0 1,0 "));
}

TEST_P(GroupsTest, HaveNoValuesWithoutRows) {
  Upload("EMPTY", {});
  EXPECT_THAT(Describe(AskDistinct(address, {"EMPTY"})), ElementsAre("0,0 0,0 0,0 "));
  EXPECT_THAT(Describe(AskDistinct(address, {.table = "EMPTY", .by = {{U"shop"}}})), ElementsAre());
}

}  // namespace
}  // namespace zolt
