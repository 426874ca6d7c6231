// Tables derived from others: partitioned copies, subsets, joins and program output.
#include "client/derived.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <numeric>
#include <random>

#include "actions/tables/wire.h"
#include "client/changes.h"
#include "client/columns.h"
#include "client/files.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/wire.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Checks tables that the service makes from others: partitioned copies, subsets with program
// output, and star joins, either as copies or as views. A test uploads small tables, has one
// derived by a request that returns the new name, and reads the result back through the helpers
// here, as lines of text, numbers or counts. Expected values are mostly worked out in the test by
// a plain loop or sort. The suite runs with several numbers of processes, so results must not
// depend on how rows are spread over them. Tests compare exact sequences where order is promised,
// and unordered sets elsewhere.
class Derived : public ServiceTest {
 protected:
  std::vector<std::string> Rows(const std::string& table, const std::vector<Text>& columns = {}) const {
    return RowLines(AskRows(address, {.rows = {table}, .columns = columns}));
  }
  std::vector<double> Column(const std::string& table, const Text& column, const Text& where = {}) const {
    const QJTable rows = AskRows(address, {.rows = {table, where}, .columns = {column}});
    const auto numbers = rows.Columns()[0].Numbers();
    return {numbers.begin(), numbers.end()};
  }
  std::int64_t Count(const std::string& table, const Text& where = {}) const {
    return AskNumRows(address, {table, where});
  }
  // Returns the distribution of rows over processes.
  std::vector<QJPLIM_DISTRIBUTIONINFO> Distribution(const std::string& table) const {
    // The reply starts with the number of processes, followed by one record for each of them.
    Connection connection(address);
    zolt::Ask(connection, action::distributionInfo, {table});
    connection.Expect();
    std::vector<QJPLIM_DISTRIBUTIONINFO> processes(connection.Read<std::uint32_t>());
    connection.Read(std::as_writable_bytes(std::span(processes)));
    return processes;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, Derived, kProcesses);

TEST_P(Derived, PartitionsKeepAllRowsInOrder) {
  constexpr int kRows = 50'000, kKeys = 37;
  std::vector<double> x, key;
  std::map<double, std::vector<double>> expected;
  std::mt19937 random;
  for (int i = 0; i < kRows; ++i) {
    x.push_back(i);
    key.push_back(random() % kKeys);
    // Inserting at the front puts the largest x first, which is the descending order that the
    // request asks for.
    expected[key.back()].insert(expected[key.back()].begin(), i);
  }
  AddTable("T", {{U"x", x}, {U"key", key}});
  AskUpdate(address, {"T", U"x < 5"}, U"key = .");  // rows without a key belong to no partition
  Selection rows{"T", U"x < 40000"};
  rows.by = {.columns = {U"key"}, .order = {{U"x", true}}};
  for (const bool compress : {false, true}) {
    const std::string made = AskPartition(address, rows, {U"x"}, compress);
    const TableDescription table = AskTable(address, made);
    // 40,000 rows match the clause, and the five without a key are left out.
    EXPECT_EQ(table.info.rows, 39'995);
    // The name ends with a zero character, so the length has to be given.
    EXPECT_EQ(table.partitionBy, Text(U"key\0", 4));
    int partitions = 0;
    for (const QJPLIM_DISTRIBUTIONINFO& share : Distribution(made)) partitions += share.partitions;
    EXPECT_EQ(partitions, kKeys);  // each partition is in one process
    for (auto& [value, ids] : expected) {
      // Applies the clause and the update to the expected rows. In the second pass nothing is left
      // to erase.
      std::erase_if(ids, [](double id) { return id < 5 || id >= 40'000; });
      EXPECT_EQ(Column(made, U"x", U"key = " + FromAscii(std::to_string(static_cast<int>(value)))), ids);
    }
  }
  // Now the five rows without a key are kept, too.
  rows.by.withMissing = true;
  EXPECT_EQ(AskTable(address, AskPartition(address, rows)).info.rows, 40'000);
}

// One long text widens all rows. Files store them compressed.
TEST_P(Derived, LongRowsCanBePartitionedAndSaved) {
  std::vector<double> key;
  std::vector<std::string> texts;
  for (int i = 0; i < 300; ++i) {
    key.push_back(i * 7 % 11);
    texts.push_back(i == 77 ? std::string(40'000, 'x') + "!" : "text " + std::to_string(i));
  }
  AddTable("T", {{U"key", key}, {U"text", {}, texts}});
  // Partitioning changes the order of rows, so both sides are sorted before they are compared.
  const auto sorted = [&](const std::string& table) {
    std::vector<std::string> rows = Rows(table);
    std::ranges::sort(rows);
    return rows;
  };
  const std::vector<std::string> all = sorted("T");
  ASSERT_EQ(all.size(), 300u);
  const std::string made = AskPartition(address, {.table = "T", .by = {{U"key"}}});
  EXPECT_TRUE(sorted(made) == all);

  // The process number keeps test runs at the same time from writing to one file.
  const std::string path = testing::TempDir() + "long_rows_" + std::to_string(getpid());
  ExportTable(address, made, {}, path);
  EXPECT_LT(std::filesystem::file_size(path), 200'000u);  // instead of 12 MB
  ImportTable(address, path, "AGAIN");
  EXPECT_TRUE(sorted("AGAIN") == all);
  std::fstream file(path);
  const std::string whole(std::istreambuf_iterator<char>(file), {});
  // Damages about 50 places spread over the file, one at a time. The file must have at least 50
  // bytes, or the step would be 0 and the loop wouldn't end.
  for (std::size_t place = whole.size() / 50; place < whole.size(); place += whole.size() / 50) {
    const auto write = [&](int byte) {
      // Flushing makes the change visible to the import, which opens the file on its own.
      file.seekp(static_cast<long>(place)).put(static_cast<char>(byte)).flush();
    };
    // Flips a single bit, another one depending on the place: bit 5 for place 13. Even this has to
    // be noticed.
    write(whole[place] ^ (1 << place % 8));
    EXPECT_THROW(ImportTable(address, path, "DAMAGED"), std::runtime_error) << place;
    // Restores the byte, so that each import sees exactly one error.
    write(whole[place]);
  }
  std::filesystem::remove(path);
}

// Uncompressed, the results would take a thousand times as much memory. Clients receive long rows compressed,
// too.
TEST_P(Derived, ResultsWithALongTextStayCompressed) {
  std::vector<double> x(3000);
  std::iota(x.begin(), x.end(), 0);
  std::vector<std::string> texts;
  for (const double each : x)
    texts.push_back(each == 77 ? std::string(9000, 'x') + "!" : "text " + std::to_string(each));
  AddTable("T", {{U"x", x}, {U"text", {}, texts}});
  const std::string packed = AskCompression(address, {"T"}, CompressionMode::Compress).copy;
  const std::vector<Text> columns{U"x", U"text"};
  const std::vector<std::string> all = Rows("T", columns);
  EXPECT_TRUE(Rows(packed, columns) == all);
  // One result of each kind. The joins cover a compressed fact table, a compressed dimension, and
  // both at once.
  const std::string made[] = {
      AskDerive(address, {.rows = {packed}, .columns = columns, .program = U"y = 1;"}),
      AskScoredTable(address, {{packed}, U"y = 1;", columns}),
      AskPartition(address, {packed}),
      AskJoin(address, {packed}, {{"T", U"x"}}),
      AskJoin(address, {"T"}, {{packed, U"x"}}),
      AskJoin(address, {packed}, {{packed, U"x"}}),
  };
  for (const std::string& table : made) {
    // An empty name means that there was nothing to compress: the result is compressed already.
    EXPECT_EQ(AskCompression(address, {table}, CompressionMode::Compress).copy, "");
    EXPECT_TRUE(Rows(table, columns) == all);
    EXPECT_EQ(AskNumRows(address, {table, U"length(text) = 9001"}), 1);
  }
  // The last three are the joins. `x` is unique and each row meets its own copy, so the joined
  // text equals that of the row, including the long one.
  for (const std::string& table : std::span(made).last(3)) {
    EXPECT_EQ(AskNumRows(address, {table, U"Dim1_text = text"}), 3000);
  }
  const std::string view = AskJoin(address, {"T"}, {{packed, U"x"}}, true);
  EXPECT_EQ(AskNumRows(address, {view, U"Dim1_text = text"}), 3000);
  const std::string partitioned = AskPartition(address, {.table = packed, .by = {{U"text"}}});
  EXPECT_EQ(AskCompression(address, {partitioned}, CompressionMode::Compress).copy, "");
  // Partitions by text come in another order than the rows of "T", so only the sorted rows can be
  // compared.
  std::vector<std::string> parts = Rows(partitioned, columns), sorted = all;
  std::ranges::sort(parts);
  std::ranges::sort(sorted);
  EXPECT_TRUE(parts == sorted);
}

TEST_P(Derived, TablesDerivedFromPartitionsKeepTheirOrder) {
  std::vector<double> x(1000), key, expected;
  std::iota(x.begin(), x.end(), 0);
  const auto keyOf = [](double number) { return std::fmod(7 * number, 9); };
  std::ranges::transform(x, std::back_inserter(key), keyOf);
  AddTable("T", {{U"x", x}, {U"key", key}, {U"one", std::vector(x.size(), 1.0)}});
  expected = x;
  // Partitions follow each other by key, and rows within one keep the order of their upload. A
  // stable sort by key gives the same sequence.
  std::ranges::stable_sort(expected, {}, keyOf);
  const std::string made = AskPartition(address, {.table = "T", .by = {{U"key"}}});
  EXPECT_EQ(Column(made, U"x"), expected);
  EXPECT_EQ(Column(AskDerive(address, {.rows = {made}}), U"x"), expected);
  // All values of `one` are equal, so sorting by it must leave the order as it was.
  const QJTable ordered = AskRows(address, {.rows = {made}, .columns = {U"x"}, .order = {{U"one"}}});
  EXPECT_TRUE(std::ranges::equal(ordered.Columns()[0].Numbers(), expected));
}

// Large enough to be sorted by all threads. Rows of compressed tables are copied first.
TEST_P(Derived, LargePartitionsHoldAllRowsInOrder) {
  constexpr int kRows = 170'000;
  std::vector<double> x(kRows), y, expected;
  std::iota(x.begin(), x.end(), 0);
  // There are 170,000 rows but at most 1009 values of `y`, so many rows tie and the second sort
  // column matters.
  for (const double number : x) y.push_back(static_cast<int>(number) * 7919LL % 1009);
  AddTable("T", {{U"x", x}, {U"y", y}});
  AskDeleteRows(address, {"T", U"mod(x, 10) = 3"});
  std::ranges::copy_if(x, std::back_inserter(expected),
                       [](double number) { return number > 100 && std::fmod(number, 10) != 3; });
  // `x` is ascending before the sort and ties keep their order, which matches the request's second
  // key, half = x / 2.
  std::ranges::stable_sort(expected, std::greater(),
                           [&](double number) { return y[static_cast<int>(number)]; });
  Selection rows{"T", U"x > 100", {U"one", U"half"}, U"one = 1; half = x / 2;"};
  // `one` is the same everywhere, so all rows end up in a single partition and thus in one
  // process. Both the key and a sort column are computed by the request.
  rows.by = {.columns = {U"one"}, .order = {{U"y", true}, {U"half"}}};
  for (const std::string& table :
       {std::string("T"), AskCompression(address, {"T"}, CompressionMode::Compress).copy}) {
    rows.table = table;
    const std::string made = AskPartition(address, rows, {U"x"});
    EXPECT_TRUE(Column(made, U"x") == expected) << table;
    EXPECT_EQ(Count(made, U"half ~= x / 2 or one ~= 1"), 0);
  }
}

TEST_P(Derived, BalancedTablesHaveTheSameRows) {
  std::vector<double> x(10'001);
  std::iota(x.begin(), x.end(), 0);
  AddTable("T", {{U"x", x}});
  // Deletes from the first half only, so that the remaining rows are unevenly spread before the
  // copy is made.
  AskDeleteRows(address, {"T", U"x < 5000 and mod(x, 3) = 0"});
  const Selection rows{"T", U"x > 100", {U"twice"}, U"twice = 2 * x"};
  const std::string made = AskPartition(address, rows);
  const auto found = AskSummary(address, {made}, std::array{Text(U"x"), Text(U"twice")});
  const auto wanted = AskSummary(address, {"T", U"x > 100"}, std::array{Text(U"x")});
  EXPECT_EQ(found.at(0).n, wanted.at(0).n);
  EXPECT_EQ(found.at(0).sum, wanted.at(0).sum);
  EXPECT_EQ(found.at(1).sum, 2 * wanted.at(0).sum);
  const auto processes = Distribution(made);
  const auto [least, most] = std::ranges::minmax(processes, {}, &QJPLIM_DISTRIBUTIONINFO::rows);
  // Without a key, rows are dealt out evenly. 8267 rows remain, of which two processes would get
  // 4133 and 4134.
  EXPECT_LE(most.rows, least.rows + 1);
}

TEST_P(Derived, CopiesHaveTheRequestedRowsAndColumns) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {5, 6, 7, 8}}});
  EXPECT_THAT(Rows(AskDerive(address, {.rows = {"T"}})),
              UnorderedElementsAre(" 1 5", " 2 6", " 3 7", " 4 8"));
  EXPECT_THAT(Rows(AskDerive(address, {.rows = {"T", U"x > 2"}, .columns = {U"y"}})),
              UnorderedElementsAre("7", "8"));
  AskUpdate(address, {"T", U"x = 3"}, U"x = .");  // a partition, too
  // Unlike AskPartition, which leaves out rows without a key unless asked for them, a derived copy
  // keeps the row whose `x` is missing.
  EXPECT_THAT(Rows(AskDerive(address, {.rows = {.table = "T", .by = {{U"x"}}}, .keepsPartitions = true})),
              UnorderedElementsAre(" . 7", " 1 5", " 2 6", " 4 8"));
}

TEST_P(Derived, CopiesCanIncludeTheRowsOfASecondTable) {
  AddTable("T", {{U"x", {1, 2}}, {U"y", {5, 6}}});
  AddTable("MORE", {{U"x", {3, 4}}, {U"z", {7, 8}}});
  // The result has the columns of both tables. Where a row's own table lacks one, its value is
  // missing: `z` for "T" and `y` for "MORE".
  EXPECT_THAT(Rows(AskDerive(address, {.rows = {"T", U"x > 1"}, .secondTable = "MORE"}), {U"x", U"y", U"z"}),
              UnorderedElementsAre("2 6 .", "3 . 7", "4 . 8"));
  // Names of tables are case-sensitive.
  EXPECT_EQ(StatusOfRequest([&] { AskDerive(address, {.rows = {"T"}, .secondTable = "more"}); }),
            ZOLT_E_TABLE_NOT_FOUND);
}

TEST_P(Derived, ProgramsCanLookUpRows) {
  AddTable("SALES", {{U"item", {1, 2, 2, 3, 9}}, {U"units", {10, 20, 30, 40, 50}}});
  AddTable("PRICES", {{U"item", {1, 2, 2, 3, 4}}, {U"price", {5, 6, 100, 7, 8}}});
  AskDeleteRows(address, {"PRICES", U"item = 3"});
  Selection rows{"SALES"};
  // Besides being named in the program, the table that it looks up is listed with the request.
  rows.furtherTables = {"PRICES"};
  const std::string made =
      AskDerive(address, {.rows = rows,
                          .columns = {U"item"},
                          .program = U"paid = units * lookup('PRICES', 'price', 'item', item);"});
  // Of two rows with item 2, the first one counts: 20 * 6 = 120 and 30 * 6 = 180. Item 3 was
  // deleted and item 9 never existed, so both get a missing value.
  EXPECT_THAT(Rows(made, {U"item", U"paid"}), UnorderedElementsAre("1 50", "2 120", "2 180", "3 .", "9 ."));
}

// Unless another key of the row has a value.
TEST_P(Derived, LookupsMatchMissingKeysForOtherClientsOnly) {
  AddTable("FACTS", {{U"key", {1, kMissing, 3}}, {U"name", {}, {"a", "", ""}}});
  AddTable("D", {{U"key", {kMissing, 1, 3}}, {U"name", {}, {"", "a", ""}}, {U"x", {10, 20, 30}}});
  for (const bool asOtherClient : {true, false}) {
    Selection facts{.table = "FACTS", .asOtherClient = asOtherClient};
    facts.furtherTables = {"D"};
    const std::string made =
        AskDerive(address, {.rows = facts,
                            .program = U"x = lookup('D', 'x', 'key', key); y = lookup('D', 'x', 'name', "
                                       U"name); z = lookup('D', 'x', 'key', key, 'name', name);"});
    // For other clients, an empty name finds the first row with an empty name, which has x = 10.
    // Otherwise a key without a value finds nothing, but in the last row the pair of 3 and an
    // empty name still matches, because 3 is a value.
    const std::vector<std::string> expected =
        asOtherClient ? std::vector<std::string>{"20 20 20", "10 10 10", "30 10 30"}
                      : std::vector<std::string>{"20 20 20", ". . .", "30 . 30"};
    EXPECT_THAT(Rows(made, {U"x", U"y", U"z"}), testing::UnorderedElementsAreArray(expected));
  }
}

TEST_P(Derived, ProgramsDeleteSomeOfManyRows) {
  std::vector<double> x(2000);
  std::iota(x.begin(), x.end(), 0);
  AddTable("T", {{U"x", x}});
  // Runs without and with a clause, since rows can be dropped by the clause, by the program or by
  // both.
  for (const Text& where : {Text(), Text(U"mod(x, 3) ~= 1")}) {
    const std::string made =
        AskDerive(address, {.rows = {"T", where},
                            .columns = {U"x"},
                            .program = U"if mod(x, 7) = 2 or x > 1990 then delete; y = x * 2;"});
    std::vector<std::string> expected;
    for (int i = 0; i <= 1990; ++i) {
      // Has to mirror the conditions of the clause and the program. Row 9 is deleted as 9 % 7 = 2,
      // and row 10 is left out only with the clause, as 10 % 3 = 1.
      if (i % 7 != 2 && (where.empty() || i % 3 != 1))
        expected.push_back(std::to_string(i) + " " + std::to_string(2 * i));
    }
    EXPECT_THAT(Rows(made, {U"x", U"y"}), testing::UnorderedElementsAreArray(expected));
  }
}

TEST_P(Derived, TotalsRunWithinPartitions) {
  AddTable("T", {{U"key", {1, 2, 1, 2, 1}}, {U"x", {1, 2, 3, 4, 5}}});
  Selection rows{"T"};
  rows.by = {.columns = {U"key"}, .order = {{U"x"}}};
  const std::string partitioned = AskPartition(address, rows);
  // `total` is retained, so the program itself resets it at the first row of a partition. For key
  // 1 the values 1, 3 and 5 add up to 1, 4 and 9.
  const Text program = U"retain total; if __first_in_partition then total = 0; total = total + x; output;";
  EXPECT_THAT(
      Rows(AskDerive(address,
                     {.rows = {partitioned}, .columns = {U"x"}, .program = program, .keepsPartitions = true}),
           {U"key", U"x", U"total"}),
      UnorderedElementsAre("1 1 1", "1 3 4", "1 5 9", "2 2 2", "2 4 6"));
}

// Totals pass from the last row of a process to the first row of the next one.
TEST_P(Derived, TotalsRunOverAllRows) {
  std::vector<double> x;
  std::vector<std::string> expected;
  double total = 0;
  for (int i = 0; i < 100; ++i) {
    x.push_back(i % 7);
    // The program copies `last` before it overwrites it, so each row shows the value of the row
    // before.
    const std::string before = i == 0 ? "none" : std::to_string((i - 1) % 7);
    total += i % 7;
    // The program counts rows from 1 and deletes those with mod(n, 3) = 1, which are i = 0, 3, 6
    // and so on. Their values still enter the total, because it is updated before the deletion: i
    // = 4 has the total 0 + 1 + 2 + 3 + 4 = 10 although rows 0 and 3 are gone.
    if (i % 3 > 0) expected.push_back(std::to_string(static_cast<int>(total)) + ' ' + before);
  }
  AddTable("T", {{U"x", x}});
  const Text program =
      U"length before $4; retain total 0; retain n 0; retain last 'none'; before = last; total = total + x;"
      U"n = n + 1; last = left(put(x, 4.)); if mod(n, 3) = 1 then delete;";
  EXPECT_EQ(Rows(AskDerive(address, {.rows = {"T"}, .program = program}), {U"total", U"before"}), expected);
}

// Carried in an array, a variable or a column. There are more rows than a thread processes at once.
TEST_P(Derived, TotalsOfManyRowsDontRestart) {
  constexpr int kRows = 200'000;
  AddTable("T", {{U"x", std::vector<double>(kRows, 1)}});
  // The array and `n` both count the rows, as each x is 1. If one of them restarted at some row,
  // the sum would fall behind 2 * (i + 1) from there on.
  const std::string made = AskDerive(
      address, {.rows = {"T"},
                .program = U"array all{1} _temporary_ (0); all{1} = all{1} + x; n + x; total = all{1} + n;"});
  const std::vector<double> totals = Column(made, U"total");
  ASSERT_EQ(totals.size(), kRows);
  for (int i = 0; i < kRows; ++i) ASSERT_EQ(totals[static_cast<std::size_t>(i)], 2 * (i + 1));

  const auto add = [&] { AskAddColumn(address, "T", U"total", U"total + x"); };
  // A formula of a column runs on the rows of its own process, where a total over all rows can't
  // be had, so it is refused. The derived table above has no such limit.
  if (GetParam() > 1) {  // each process has some of the rows
    EXPECT_EQ(StatusOfRequest(add), ZOLT_E_PROGRAM_INVALID);
  } else {
    add();
    const std::vector<double> column = Column("T", U"total");
    for (int i = 0; i < kRows; ++i) ASSERT_EQ(column[static_cast<std::size_t>(i)], i + 1);
  }
}

TEST_P(Derived, ProgramOutputIncludesPartitionColumns) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}});
  Derivation derivation{.rows = {"T"}, .program = U"y = 2 * x;", .keepsPartitions = true};
  // If a request names the partition column and has a program, it must also list that column for
  // the output. Without the list it is refused, and with it the same request succeeds.
  derivation.rows.by.columns = {U"x"};
  EXPECT_EQ(StatusOfRequest([&] { AskDerive(address, derivation); }), ZOLT_E_INVALID_OPTION);
  derivation.columns = {U"x"};
  const std::string made = AskDerive(address, derivation);
  EXPECT_EQ(AskTable(address, made).partitionBy, Text(U"x\0", 2));
  EXPECT_THAT(Rows(made, {U"x", U"y"}), UnorderedElementsAre("1 2", "2 4", "3 6", "4 8"));
}

TEST_P(Derived, CopiesOfPartitionsKeepOrChangeTheirOrder) {
  AddTable("T", {{U"key", {1, 2, 1, 2, 1}}, {U"half", {1, 1, 1, 2, 2}}, {U"x", {1, 5, 3, 4, 2}}});
  Selection rows{"T"};
  rows.by = {.columns = {U"key"}, .order = {{U"x", true}}};
  // The stored table has the partitions 3, 2, 1 for key 1 and 5, 4 for key 2, both by descending
  // x.
  rows.table = AskPartition(address, rows);
  struct Case {
    Grouping by;
    Text where;
    std::vector<double> x;
  };
  // A request that gives no partition columns keeps those of the table, and one that gives no
  // order keeps the table's order. In the third case the rows with half = 1 are therefore sorted
  // by descending x, 5, 3, 1, although they are read from two partitions as 3, 1 and 5.
  const Case cases[] = {
      {{}, U"key = 1", {3, 2, 1}},
      {{.order = {{U"x"}}}, U"key = 1", {1, 2, 3}},
      {{.columns = {U"half"}}, U"half = 1", {5, 3, 1}},
      {{.columns = {U"half"}, .order = {{U"x"}}}, U"half = 1", {1, 3, 5}},
  };
  for (const auto& [by, where, x] : cases) {
    rows.by = by;
    const std::string made =
        AskDerive(address, {.rows = rows, .columns = {U"half"}, .keepsPartitions = true});
    EXPECT_EQ(AskTable(address, made).partitionBy, Text(by.columns.empty() ? U"key" : U"half") + U'\0');
    EXPECT_EQ(Column(made, U"x", where), x);
  }
}

// The expected rows are from a simple loop. Some dimensions lack keys or contain them twice.
TEST_P(Derived, StarsAreLeftJoins) {
  constexpr int kRows = 20'000;
  std::mt19937 random;
  std::vector<double> id, a, b;
  for (int i = 0; i < kRows; ++i) {
    // `id` equals the index of the row, so the loop below can find the keys of a joined row in `a`
    // and `b`.
    id.push_back(i);
    a.push_back(random() % 100);
    b.push_back(random() % 5000);
  }
  AddTable("FACTS", {{U"id", id}, {U"a", a}, {U"b", b}});
  std::vector<double> keys, values;
  std::map<double, double> first, second;
  // Facts have values of `a` up to 99, so those from 80 on find no row here.
  for (int i = 0; i < 80; ++i) {
    keys.push_back(i);
    first[i] = values.emplace_back(1000 + i);
  }
  AddTable("SMALL", {{U"a", keys}, {U"value", values}});
  keys.clear();
  values.clear();
  for (int i = 0; i < 4000; ++i) {
    // 7 and 5000 have no common factor, so the 4000 keys are all different, and 1000 of the
    // possible values of `b` have no row.
    keys.push_back((i * 7) % 5000);
    second[keys.back()] = values.emplace_back(i);
  }
  AddTable("LARGE", {{U"key", keys}, {U"value", values}});
  for (const bool asView : {false, true}) {
    const std::string made =
        AskJoin(address, {"FACTS", U"id >= 10"},
                {{"SMALL", U"a"},
                 {.table = "LARGE", .factKey = U"b", .key = U"key", .columns = {U"value"}, .prefix = "L"}},
                asView);
    const QJTable rows = AskRows(address, {.rows = {made}, .columns = {U"id", U"Dim1_value", U"L_value"}});
    ASSERT_EQ(rows.Rows(), kRows - 10u);
    for (std::size_t i = 0; i < rows.Rows(); ++i) {
      // Rows are identified by `id` and not by their position in the result.
      const auto row = static_cast<std::size_t>(rows.Columns()[0].Numbers()[i]);
      const auto expect = [&](const std::map<double, double>& dimension, double key, double found) {
        // A fact without a matching row must still be there, with a missing value instead of one
        // from the dimension.
        const auto known = dimension.find(key);
        EXPECT_TRUE(known == dimension.end() ? std::isnan(found) : found == known->second) << row;
      };
      expect(first, a[row], rows.Columns()[1].Numbers()[i]);
      expect(second, b[row], rows.Columns()[2].Numbers()[i]);
    }
    AskDrop(address, made);
  }
}

TEST_P(Derived, StarsMayHaveAColumnTwice) {
  AddTable("FACTS", {{U"a", {1, 2}}});
  AddTable("D", {{U"a", {1, 2}}, {U"x", {5, 6}}, {U"y", {7, 8}}});
  const std::string made =
      AskJoin(address, {"FACTS"}, {{"D", U"a", {}, {U"x", U"x"}}, {"D", U"a", {}, {U"y"}}});
  EXPECT_THAT(Rows(made), UnorderedElementsAre(" 1 5 5 7", " 2 6 6 8"));
  EXPECT_THAT(Rows(AskJoin(address, {made}, {{"D", U"a", {}, {U"y"}, "D"}})),
              UnorderedElementsAre(" 1 5 5 7 7", " 2 6 6 8 8"));
}

TEST_P(Derived, RowsAreNoLongerThanOffsetsAllow) {
  RowLayout layout;
  layout.AddNumVar(U"key");
  layout.AddChrVar(U"text", 30'000);
  TableUpload upload(address, "WIDE", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  upload.Send(RowWriter(layout).Add(1).Add("a").Take());
  upload.Finish();
  // 72,000 * 30,000 = 2,160,000,000 bytes, while 2^31 is 2,147,483,648. A single row is enough,
  // since the length of the row is what counts.
  const std::vector<Text> many(72'000, U"text");  // would need more than 2^31 bytes
  EXPECT_EQ(StatusOfRequest([&] {
              AskJoin(address, {"WIDE"}, {{"WIDE", U"key", {}, many}});
            }),
            ZOLT_E_NO_MEMORY);
  // The service has to survive the refused request.
  ExpectService();
}

// For other clients, each kind of missing value is a separate key, as in lookups.
TEST_P(Derived, StarsMatchMissingKeysForOtherClientsOnly) {
  // The clause of `join` hides facts without a match. For other clients 1, . and .A each find
  // their own row, while 3 and .B have none. For this client just the key 1 does.
  AddTable("FACTS", {{U"key", {1, kMissing, skMissVal('A'), 3, skMissVal('B')}}});
  AddTable("D", {{U"key", {kMissing, 1, skMissVal('A')}}, {U"x", {10, 20, 30}}});
  const auto join = [&](bool asOtherClient) {
    const Selection facts{.table = "FACTS", .asOtherClient = asOtherClient};
    return Column(AskJoin(address, facts, {{"D", U"key"}}), U"Dim1_x", U"not missing(Dim1_x)");
  };
  EXPECT_THAT(join(true), UnorderedElementsAre(20, 10, 30));
  EXPECT_THAT(join(false), UnorderedElementsAre(20));
}

// Turns each result into a short text, such as "4 matched" for four ignored rows.
std::vector<std::string> CountsOf(const std::vector<JoinedDimension>& joined) {
  std::vector<std::string> counts;
  for (const auto& [ignored, isMatched] : joined) {
    counts.push_back(std::to_string(ignored) + (isMatched ? " matched" : ""));
  }
  return counts;
}

TEST_P(Derived, StarsCountRowsWithTheKeyOfAnEarlierOne) {
  AddTable("FACTS", {{U"a", {1, 2, kMissing}}, {U"name", {}, {"ab", "c", ""}}});
  AddTable("NONE", {{U"a", {1, 2, 7}}});
  // Four rows are ignored: the second 1, two of the three 5s, and 0.0, which equals -0.0. Repeated
  // missing keys aren't counted.
  AddTable("SOME", {{U"a", {1, 5, 1, kMissing, 5, -0.0, 0.0, 5, kMissing, skMissVal('A')}}});
  // "ab" and "long" are repeated once and "c" twice, which makes four, too.
  AddTable("TEXTS", {{U"name", {}, {"c", "long", "ab", "ab", "c", "c", "long"}}});  // of another length
  AddTable("EMPTY", {{U"a", {1}}});
  // Purging leaves a table without rows, which must work both as a dimension and as the fact
  // table.
  AskDeleteRows(address, {"EMPTY"}, DeleteMode::Purge);
  for (const bool asView : {false, true}) {
    std::vector<JoinedDimension> joined;
    const std::vector<StarDimension> numbers{{"NONE", U"a"}, {"SOME", U"a"}, {"EMPTY", U"a"}};
    EXPECT_EQ(Count(AskJoin(address, {"FACTS"}, numbers, asView, &joined)), 3);
    EXPECT_THAT(CountsOf(joined), ElementsAre("0 matched", "4 matched", "0 matched"));
    // `joined` is replaced by each call, so it has one entry now and not four.
    EXPECT_EQ(Count(AskJoin(address, {"FACTS"}, {{"TEXTS", U"name"}}, asView, &joined)), 3);
    EXPECT_THAT(CountsOf(joined), ElementsAre("4 matched"));
    (void)AskJoin(address, {"EMPTY"}, {{"SOME", U"a"}}, asView, &joined);
    EXPECT_THAT(CountsOf(joined), ElementsAre("4 matched"));
  }
}

// Replies to other clients, and those of previous servers, end with the name of the table.
TEST_P(Derived, StarsNeedNoCountsOfIgnoredRows) {
  AddTable("FACTS", {{U"a", {1, 2}}});
  AddTable("SOME", {{U"a", {1, 1, 1}}});
  std::vector<JoinedDimension> joined;
  const auto join = [&](const Relay& relay) {
    return Count(AskJoin(relay.address, {"FACTS"}, {{"SOME", U"a"}}, false, &joined));
  };
  EXPECT_EQ(join(ForOtherClients(address)), 2);
  // A reply without counts isn't an error: the dimension is reported with zero ignored rows,
  // although two of them repeat a key.
  EXPECT_THAT(CountsOf(joined), ElementsAre("0 matched"));
  const auto cutCounts = [](std::vector<std::byte>& reply) {
    // Two ignored rows and a match, in the form in which they end the reply.
    constexpr std::array<std::int64_t, 2> kCounts{2, 1};
    const auto bytes = std::as_bytes(std::span(kCounts));
    const bool hasIt =
        reply.size() > bytes.size() && std::ranges::equal(std::span(reply).last(bytes.size()), bytes);
    // Removing one byte cuts the reply within the counts. This must fail as a lost connection and
    // not pass for a reply that has none.
    if (hasIt) reply.resize(reply.size() - 1);
  };
  const auto nothing = [] {};
  EXPECT_THROW(join(Relay(geteuid(), address, nothing, nullptr, cutCounts)), ConnectionLost);
}

// Processes only get the rows of a large dimension that their facts need.
TEST_P(Derived, StarsHaveLargeDimensions) {
  constexpr int kKeys = 110'000;
  RowLayout layout;
  layout.AddNumVar(U"key");
  layout.AddChrVar(U"name", 1000);
  TableUpload upload(address, "LARGE", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  // Keys are even numbers, and rows of about 1000 bytes are sent in parts of 1000. Together they
  // take about 110 MB.
  for (int key = 0; key < kKeys; key += 1000) {
    RowWriter rows(layout);
    for (int i = key; i < key + 1000; ++i) rows.Add(2 * i).Add("of " + std::to_string(2 * i));
    upload.Send(rows.Take());
  }
  RowWriter repeated(layout);
  // The keys 0, 6, 12 up to 2994 are all there already, so these 500 rows must be ignored, and
  // "again" must never appear in the result.
  for (int i = 0; i < 500; ++i) repeated.Add(6 * i).Add("again");
  upload.Send(repeated.Take());
  upload.Finish();
  // Two special keys: a missing one, which matches nothing, and -0.0, which has to find the row of
  // 0.
  std::vector<double> facts{kMissing, -0.0};
  std::mt19937 random;
  for (int i = 0; i < 3000; ++i) facts.push_back(random() % (2 * kKeys));
  AddTable("FACTS", {{U"key", facts}});
  std::vector<JoinedDimension> joined;
  const std::string made = AskJoin(address, {"FACTS"}, {{"LARGE", U"key"}}, true, &joined);
  EXPECT_THAT(CountsOf(joined), ElementsAre("500 matched"));
  // The view must already hold the rows it needs, as it is read after its dimension is gone.
  AskDrop(address, "LARGE");
  const QJTable rows = AskRows(address, {.rows = {made}, .columns = {U"key", U"Dim1_name"}});
  ASSERT_EQ(rows.Rows(), facts.size());
  for (std::size_t i = 0; i < rows.Rows(); ++i) {
    const double key = rows.Columns()[0].Numbers()[i];
    // About half of the random keys are odd and have no row. For a missing key the comparison is
    // false as well, so an empty name is expected.
    const bool isKnown = std::fmod(key, 2) == 0;
    EXPECT_EQ(rows.Columns()[1].TextAt(i),
              isKnown ? "of " + std::to_string(static_cast<int>(key)) : std::string());
  }
}

// A view keeps the rows that its tables had when it was created. Rows can be filtered but not written.
TEST_P(Derived, ViewsAreIndependentOfTheirTables) {
  AddTable("FACTS", {{U"a", {1, 2, 3, 1}}, {U"x", {5, 6, 7, 8}}});
  AddTable("D", {{U"a", {1, 2}}, {U"name", {100, 200}}});
  const std::string view = AskJoin(address, {"FACTS"}, {{"D", U"a", {}, {U"name"}, "d"}}, true);
  // Changes and drops both tables after the view was made. The names 100 and 200 and both rows
  // with a = 1 must still be in it.
  AskUpdate(address, {"D"}, U"name = 0");
  AskDrop(address, "D");
  AskDeleteRows(address, {"FACTS", U"a = 1"}, DeleteMode::Purge);
  AskDrop(address, "FACTS");
  const std::vector<Text> columns{U"a", U"x", U"d_name"};
  EXPECT_THAT(Rows(view, columns), UnorderedElementsAre("1 5 100", "2 6 200", "3 7 .", "1 8 100"));
  EXPECT_EQ(StatusOfRequest([&] { AskJoin(address, {view}, {{view, U"a"}}); }), ZOLT_E_SCHEMA_OF_VIEW);

  // Rows can be deleted from a view: first the one with x = 5, then by purging the one that found
  // no name, which leaves two.
  EXPECT_EQ(AskDeleteRows(address, {view, U"x = 5"}).changed, 1);
  AskAddColumn(address, view, U"both", U"both = x + d_name");
  // The new column reads columns from both sides of the join: 8 + 100 = 108.
  EXPECT_EQ(Count(view, U"both = 108"), 1);
  EXPECT_EQ(AskDeleteRows(address, {view, U"missing(d_name)"}, DeleteMode::Purge).changed, 1);
  for (const std::int32_t action :
       {action::appendTable, action::partitionTable, action::update, action::settables}) {
    // Only the header is sent. The status comes back without the rest of the request, so a view is
    // refused on the strength of the header.
    Connection connection = Ask(MakeHeader(action, view));
    connection.AnswerChallenge();
    EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_TABLE_IS_VIEW) << action;
  }
  EXPECT_EQ(StatusOfRequest([&] { AskCompression(address, {view}, CompressionMode::Compress); }),
            ZOLT_E_NOT_ON_VIEW);
  EXPECT_THAT(Rows(view, columns), UnorderedElementsAre("2 6 200", "1 8 100"));
}

TEST_P(Derived, InvalidStarsAreRefused) {
  AddTable("FACTS", {{U"a", {1}}, {U"Dim1_x", {2}}});
  AddTable("D", {{U"a", {1}}, {U"x", {5}}});
  const auto join = [&](const std::vector<StarDimension>& dimensions) {
    return StatusOfRequest([&] { AskJoin(address, {"FACTS"}, dimensions); });
  };
  EXPECT_EQ(join({{"D", U""}}), ZOLT_E_DIMENSION_WITHOUT_KEY);
  EXPECT_EQ(join({{"D", U"b"}}), ZOLT_E_VAR_NOT_FOUND);
  // A key of the dimension may have another name than that of the facts, but here "D" has no
  // column `kind` to compare with `a`.
  EXPECT_EQ(join({{"D", U"a", U"kind"}}), ZOLT_E_KEY_VARS_DIFFER);
  // Prefixes have to differ by more than case, as column names are compared without it.
  EXPECT_EQ(
      join({{.table = "D", .factKey = U"a", .prefix = "p"}, {.table = "D", .factKey = U"a", .prefix = "P"}}),
      ZOLT_E_DIMENSION_PREFIX);
  // A name that the fact table has already gets a number at the end.
  EXPECT_THAT(
      Rows(AskJoin(address, {"FACTS"}, {{"D", U"a", {}, {U"x", U"a"}}}), {U"a", U"Dim1_x", U"Dim1_1"}),
      ElementsAre("1 2 5"));
}

}  // namespace
}  // namespace zolt
