// Levels that tables store for class columns.
#include <gmock/gmock.h>

#include <map>
#include <random>

#include "client/changes.h"
#include "client/columns.h"
#include "client/files.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// Checks the distinct values and row counts that an upload can store with a table's character
// columns and its marked numeric ones. Except in the test with a very long text, tables are filled
// through Upload; their levels are then requested and compared with a std::map, literal lists or
// the answer to a frequency request. Describe turns each level into "text:rows" for such lists.
// Two tests read the raw reply instead, in this order: column count, column record, row counts,
// texts.
class ClassLevelsTest : public ServiceTest {
 protected:
  struct Row {
    std::string town;
    double rooms;  // also a class column
    double price;
  };

  void Upload(const std::string& name, const std::vector<Row>& rows, bool withLevels = true) const {
    RowLayout layout;
    layout.AddChrVar(U"town", 6);
    qjVar rooms = NumericColumn(U"rooms");
    // Setting measure makes the numeric rooms a class column; town becomes one without it and
    // price stays plain, as the isClass values 1, 1, 0 in AreStoredOnDemandOnly show.
    rooms.measure = withLevels;
    layout.AddVar(rooms);
    layout.AddNumVar(U"price");
    TableUpload upload(
        address, name, *layout.Columns(),
        {.recordLength = static_cast<std::int32_t>(layout.RowLength()), .withLevels = withLevels});
    RowWriter writer(layout);
    for (const Row& row : rows) writer.Add(row.town).Add(row.rooms).Add(row.price);
    // Without rows nothing is sent, but Finish still has to run: the table EMPTY then exists with
    // two class columns that have no levels.
    if (!rows.empty()) upload.Send(writer.Take());
    upload.Finish();
  }

  static std::vector<std::string> Describe(const ColumnLevels& column) {
    std::vector<std::string> levels;
    // Texts keep their padding, so a town of width 6 gives "Oslo  :1", and the number 2 is
    // right-aligned in 12 characters.
    for (const Level& level : column.levels)
      levels.push_back(level.text + ":" + NumberToText(level.rows, 12));
    return levels;
  }
  // Any number of columns other than one gives an empty list, as does a column without levels, so
  // an expectation with entries fails in both cases.
  std::vector<std::string> Ask(const std::string& table, const Text& column) const {
    const std::vector<ColumnLevels> columns = AskClassLevels(address, table, column);
    return columns.size() == 1 ? Describe(columns.front()) : std::vector<std::string>();
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, ClassLevelsTest, kProcesses);

TEST_P(ClassLevelsTest, MatchASimpleLoop) {
  std::mt19937 random(7);
  std::vector<Row> rows;
  std::map<std::string, double> towns;
  std::map<double, double> rooms;
  for (int i = 0; i < 20'000; ++i) {
    const std::string town = "T" + std::to_string(random() % 3000);
    const auto count = static_cast<double>(random() % 9);
    // Rows 0, 10, 20 and so on get a blank town, 2000 in all, which must be counted as a level of
    // its own.
    rows.push_back({i % 10 ? town : "", count, 1});
    ++towns[rows.back().town];
    ++rooms[count];
  }
  Upload("HOMES", rows);
  // An empty column name asks for both class columns. No row meets the condition, yet the full
  // counts are expected: stored levels describe the whole table.
  const std::vector<ColumnLevels> columns = AskClassLevels(address, "HOMES", {}, U"rooms < 0");
  ASSERT_EQ(columns.size(), 2u);
  EXPECT_EQ(columns[0].name, U"town");
  ASSERT_EQ(columns[0].levels.size(), towns.size());
  // Levels come in ascending order, the order in which std::map iterates; the blank town is first
  // in both.
  auto level = columns[0].levels.begin();
  for (const auto& [town, count] : towns) {
    EXPECT_EQ(TrimRight(std::string_view(level->text)), town);
    EXPECT_EQ(level->rows, count);
    ++level;
  }
  EXPECT_TRUE(columns[1].isNumeric);
  ASSERT_EQ(columns[1].levels.size(), rooms.size());
  level = columns[1].levels.begin();
  for (const auto& [value, count] : rooms) {
    EXPECT_EQ(level->value, value);
    EXPECT_EQ(level->rows, count);
    ++level;
  }
}

TEST_P(ClassLevelsTest, CountMissingValuesButNotDeletedRows) {
  Upload("HOMES", {{"Rome", 2, 5}, {"", kMissing, 7}, {"Oslo", 3, 9}, {"Rome", 3, 8}});
  EXPECT_THAT(Ask("HOMES", U"town"), ElementsAre("      :1", "Oslo  :1", "Rome  :2"));
  EXPECT_THAT(Ask("HOMES", U"rooms"), ElementsAre("           .:1", "           2:1", "           3:2"));
  // The row of Oslo with price 9 goes, the one with price 8 stays. Oslo then disappears from the
  // list instead of remaining with 0 rows.
  AskDeleteRows(address, {.table = "HOMES", .where = U"price > 8"});
  EXPECT_THAT(Ask("HOMES", U"town"), ElementsAre("      :1", "Rome  :2"));
  AskDeleteRows(address, {.table = "HOMES"}, DeleteMode::Restore);
  EXPECT_THAT(Ask("HOMES", U"Town"), ElementsAre("      :1", "Oslo  :1", "Rome  :2"));
}

TEST_P(ClassLevelsTest, AreSortedInEitherDirection) {
  Upload("HOMES", {{"Rome", 2, 5}, {"Oslo", 3, 9}, {"Rome", 3, 8}});
  QJPLIM_ACTION header = MakeHeader(action::classLevels, "HOMES");
  header.flags |= flag::levelsDescending;
  FillField(header.firstColumn, U"town");
  // The class's own Ask hides the inherited one, which therefore needs its qualified name.
  Connection connection = ServiceTest::Ask(header);
  connection.Authenticate();
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 1);
  EXPECT_EQ(connection.Read<QJPLIM_CLASSINFO>().levels, 2);
  EXPECT_THAT(connection.Read<std::vector<double>>(2), ElementsAre(2, 1));
  // Two levels of 6 bytes make 12, and the list of texts is sent twice, hence 24.
  EXPECT_EQ(connection.Read<std::string>(24), "Rome  Oslo  Rome  Oslo  ");
}

// Very wide levels are stored without their padding, which all clients get.
TEST_P(ClassLevelsTest, MayHaveOneVeryLongText) {
  constexpr std::size_t kWidth = 3000;
  const std::string longest(kWidth, 'Z');
  const auto padded = [](std::string text) { return text.resize(kWidth, ' '), text; };
  RowLayout layout;
  layout.AddChrVar(U"town", kWidth);
  TableUpload upload(address, "HOMES", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength()), .withLevels = true});
  RowWriter writer(layout);
  for (const std::string_view town : {std::string_view("Rome"), std::string_view(longest), std::string_view(),
                                      std::string_view("Oslo"), std::string_view("Rome")}) {
    writer.Add(town);
  }
  upload.Send(writer.Take());
  upload.Finish();
  const auto expected =
      ElementsAre(padded("") + ":1", padded("Oslo") + ":1", padded("Rome") + ":2", longest + ":1");
  EXPECT_THAT(Ask("HOMES", U"town"), expected);
  const Selection rows{.table = "HOMES", .by = {.withMissing = true}};
  EXPECT_THAT(Describe(AskFrequencies(address, rows, std::array{Text(U"town")}, {}).at(0)), expected);
  // Distinct values leave out the blank town, so the four levels count as 3.
  EXPECT_EQ(AskDistinct(address, {"HOMES"}, std::array{Text(U"town")}).at(0).columns.at(0).distinct, 3);
  QJPLIM_ACTION header = MakeHeader(action::classLevels, "HOMES");
  header.flags |= flag::levelsDescending;
  Connection connection = ServiceTest::Ask(header);
  connection.Authenticate();
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 1);
  EXPECT_EQ(connection.Read<QJPLIM_CLASSINFO>().textWidth, static_cast<std::int32_t>(kWidth));
  EXPECT_THAT(connection.Read<std::vector<double>>(4), ElementsAre(1, 2, 1, 1));
  const std::string all = longest + padded("Rome") + padded("Oslo") + padded("");
  EXPECT_EQ(connection.Read<std::string>(8 * kWidth), all + all);
}

TEST_P(ClassLevelsTest, AreStoredOnDemandOnly) {
  Upload("HOMES", {{"Rome", 2, 5}});
  Upload("PLAIN", {{"Rome", 2, 5}}, false);
  Upload("EMPTY", {});
  std::vector<int> areClasses;
  for (const ColumnInfo& column : AskColumnInfo(address, "HOMES"))
    areClasses.push_back(column.record.isClass);
  EXPECT_THAT(areClasses, ElementsAre(1, 1, 0));
  // The column price exists without levels, which gives an empty answer, while an unknown column
  // is an error. Asking for a whole table without class columns is an error as well, but not when
  // one of its columns is named.
  EXPECT_TRUE(AskClassLevels(address, "HOMES", U"price").empty());
  EXPECT_EQ(StatusOfRequest([&] { AskClassLevels(address, "HOMES", U"x"); }), ZOLT_E_VAR_NOT_FOUND);
  EXPECT_EQ(StatusOfRequest([&] { AskClassLevels(address, "PLAIN"); }), ZOLT_E_NO_CLASS_COLUMNS);
  EXPECT_TRUE(AskClassLevels(address, "PLAIN", U"town").empty());
  ASSERT_EQ(AskClassLevels(address, "EMPTY").size(), 2u);
  EXPECT_TRUE(AskClassLevels(address, "EMPTY")[0].levels.empty());
}

TEST_P(ClassLevelsTest, AreCountedAmongSelectedRows) {
  Upload("HOMES", {{"Rome", 2, 5}, {"", kMissing, 7}, {"Oslo", -3, 9}, {"Rome", -3, 8}});
  const auto count = [&](const Text& where, const Grouping& by, const Text& column = U"town",
                         const Text& format = {}) {
    const Selection rows{.table = "HOMES", .where = where, .by = by};
    return Describe(AskFrequencies(address, rows, {&column, 1}, {&format, 1}).at(0));
  };
  EXPECT_THAT(count({}, {}), ElementsAre("Oslo  :1", "Rome  :2"));
  EXPECT_THAT(count({}, {.withMissing = true}), ElementsAre("      :1", "Oslo  :1", "Rome  :2"));
  // Prices 5 and 7 qualify, so one Rome and the blank town remain. Oslo is still listed, with 0
  // rows, because its level is stored; withoutEmpty removes it.
  EXPECT_THAT(count(U"price < 8", {}), ElementsAre("Oslo  :0", "Rome  :1"));
  EXPECT_THAT(count(U"price < 8", {.flags = flag::withoutEmpty}), ElementsAre("Rome  :1"));
  // No stored levels for this format.
  EXPECT_THAT(count(U"price < 8", {}, U"town", U"$2."), ElementsAre("Ro    :1"));
  const Grouping byValue{.mergeLimit = 1, .flags = flag::levelsByValue};
  // Price 9 alone qualifies, and its row has -3 rooms. Sorted by text, the blank before "2" would
  // precede the minus sign and put 2 first; by value, -3 comes first.
  EXPECT_THAT(count(U"price > 8", byValue, U"rooms"), ElementsAre("          -3:1", "           2:0"));
}

TEST_P(ClassLevelsTest, StayWithTheirTable) {
  Upload("HOMES", {{"Rome", 2, 5}});
  const std::string path = testing::TempDir() + "levels_" + std::to_string(getpid());
  ExportTable(address, "HOMES", {}, path);
  ImportTable(address, path, "COPY");
  std::remove(path.c_str());
  // Levels do not travel through the exported file: the imported copy has no class columns.
  EXPECT_EQ(StatusOfRequest([&] { AskClassLevels(address, "COPY"); }), ZOLT_E_NO_CLASS_COLUMNS);
}

// Stored levels would no longer be correct.
TEST_P(ClassLevelsTest, PreventUpdates) {
  Upload("HOMES", {{"Rome", 2, 5}});
  Upload("PLAIN", {{"Oslo", 2, 5}}, false);
  const std::string plain = "PLAIN";
  EXPECT_EQ(StatusOfRequest([&] { TableAppend(address, "HOMES", {.rowLength = 24}); }),
            ZOLT_E_APPEND_TO_CLASS_COLUMNS);
  EXPECT_EQ(StatusOfRequest([&] {
              AskAppendTables(address, {.table = "HOMES"}, {&plain, 1});
            }),
            ZOLT_E_ROWS_ARE_FIXED);
  EXPECT_EQ(StatusOfRequest([&] { AskUpdate(address, {.table = "HOMES"}, U"rooms = 3"); }),
            ZOLT_E_ROWS_ARE_FIXED);
  const std::string homes = "HOMES";
  // Reading from a table with levels is allowed; PLAIN, which has none, grows from one row to two.
  EXPECT_EQ(AskAppendTables(address, {.table = "PLAIN"}, {&homes, 1}), 2);
}

}  // namespace
}  // namespace zolt
