// Fetching ranges of rows from one process and from a grid.
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <random>
#include <set>

#include "actions/rows/wire.h"
#include "client/changes.h"
#include "client/derived.h"
#include "client/results.h"
#include "client/rows.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/fetched_records.h"
#include "tests/memory_peak.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

// Uploads small or generated tables to a running service, requests rows through the client and
// compares them, mostly as text lines or as numbers of the first column. Tests run once for each
// process count, and GetParam() == 1 marks the case of one process, where a few answers differ
// from those of a grid. Sorted builds on Fetch: it sorts an unsorted fetch locally as a reference,
// then checks direct sorting and saved sort orders against it. Where the client functions don't
// offer the needed request, tests write the parameters to a connection by hand, in the sequence
// the service reads them.
class Fetch : public ServiceTest {
 protected:
  // Enough rows for several chunks per process and several transfers.
  void AddNumbers(int rows) {
    std::vector<double> n;
    for (int i = 0; i < rows; ++i) n.push_back(i);
    AddTable("T", {{U"n", n}, {U"m", n}});
  }
  // Hides the free function and the fixture's function of the same name, so tests that need a raw
  // connection must write zolt::Ask or ServiceTest::Ask.
  std::vector<std::string> Ask(const RowRequest& query) const { return RowLines(AskRows(address, query)); }
};

TEST_P(Fetch, ReturnsRowsAndColumns) {
  AddTable("T", {{U"a", {1, 2, 3}}, {U"b", {4, 5, 6}}});
  EXPECT_THAT(Ask({{"T"}}), UnorderedElementsAre(" 1 4", " 2 5", " 3 6"));
  // Names match regardless of case, and a column may be requested twice: "B" and "b" both return
  // b, in the requested places.
  EXPECT_THAT(Ask({{"T", U"a > 1"}, {U"B", U"a", U"b"}}), UnorderedElementsAre("5 2 5", "6 3 6"));
  // The filter can use the temporary column c, although the table doesn't have it. Only a = 2, b =
  // 5 gives 7.
  EXPECT_THAT(Ask({{"T", U"c = 7", {U"c"}, U"c = a + b"}, {U"c", U"a"}}), ElementsAre("7 2"));
  EXPECT_THAT(Ask({{"T", U"a > 3"}}), IsEmpty());
}

TEST_P(Fetch, LosesNoRowBetweenTransfers) {
  AddNumbers(100'000);
  for (const TextView where : {U"", U"mod(n, 3) = 1 and n > 20000"}) {
    const Selection rows{"T", Text(where)};
    const std::vector<std::string> all = Ask({rows, {U"n"}});
    // Of the numbers below 100,000, 33,333 leave remainder 1 when divided by 3, and 6,667 of them
    // are at most 20,000, which leaves 26,666. The set finds repeated rows, the size below finds
    // surplus ones.
    EXPECT_EQ(std::set(all.begin(), all.end()).size(), where.empty() ? 100'000u : 26'666u);
    EXPECT_EQ(all.size(), where.empty() ? 100'000u : 26'666u);
    std::vector<std::string> pages;
    // Each page starts where the previous ones ended, at 0, 1, 11, 4097, 9097 and 18,097. The last
    // one asks for more rows than remain and must simply stop at the end.
    for (const std::int64_t count : {1, 10, 4086, 5000, 9000, 100'000}) {
      const auto page = Ask({rows, {U"n"}, std::ssize(pages), count});
      pages.insert(pages.end(), page.begin(), page.end());
    }
    // Compares sequences, not sets, so unsorted requests must also return rows in the same order
    // every time.
    EXPECT_TRUE(pages == all);
    EXPECT_THAT(Ask({rows, {U"n"}, std::ssize(all), 5}), IsEmpty());
  }
}

// Array columns have several values per row. Only a grid returns a record for each element.
TEST_P(Fetch, ReturnsArrayElements) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  layout.AddNumVar(U"many");
  // The layout describes two numbers, 16 bytes, but a record has 32. The remaining 16 bytes hold
  // the second and third element of "many".
  TableUpload upload(address, "T", *layout.Columns(), {.recordLength = 8 + 3 * 8});
  const double rows[] = {1, 10, 11, 12, 2, 20, 21, 22};
  upload.Send(std::as_bytes(std::span(rows)));
  upload.Finish();
  Connection connection(address);
  zolt::Ask(connection, action::fetchRows, {"T"});
  QJPLIM_FETCH_PARMS parameters{};
  parameters.to = 9;
  // This flag announces the pair of integers that is written after the parameters.
  parameters.flags = parameters.kElements;
  connection.Write(parameters);
  // Elements count from 0, so this asks for 1, 2 and 3. Rows have only the elements 0 to 2, and
  // the grid fills the last record with a missing value.
  connection.Write(std::array{1, 3});  // first element and count
  const FetchedRecords fetched = ReadRecords(connection);
  // Two rows times three requested elements, even for one process, which then sends just two
  // records.
  EXPECT_EQ(fetched.answer.mostRows, 2 * 3);
  std::vector<std::pair<double, double>> records;
  for (const std::vector<double>& record : fetched.records) {
    // Missing values arrive as NaN, which equals nothing and would break the sorting below, so -1
    // stands for them.
    records.emplace_back(record.at(0), std::isnan(record.at(1)) ? -1 : record[1]);
  }
  using Records = std::vector<std::pair<double, double>>;
  // One process ignores the requested elements and returns element 0 of each row.
  const Records first = {{1, 10}, {2, 20}}, all = {{1, 11}, {1, 12}, {1, -1}, {2, 21}, {2, 22}, {2, -1}};
  // Both sides are sorted because the order of the records isn't part of this test.
  std::ranges::sort(records);
  Records expected = GetParam() == 1 ? first : all;
  std::ranges::sort(expected);
  EXPECT_EQ(records, expected);
}

// Repeating a column must not create records that exceed memory.
TEST_P(Fetch, LimitsRecordLengths) {
  AddNumbers(1);
  Connection connection(address);
  zolt::Ask(connection, action::fetchRows, {"T"});
  Text names;
  // The length is explicit because the terminator belongs to the text. 300 names of two characters
  // make the 600 announced in nameChars.
  for (int i = 0; i < 300; ++i) names.append(U"n\0", 2);
  QJPLIM_FETCH_PARMS parameters{};
  parameters.nameCount = 300;
  parameters.nameChars = 600;
  parameters.flags = parameters.kElements;
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Write(std::array{0, 100'000});
  EXPECT_EQ(StatusOfRequest([&] { ReadRecords(connection); }), GetParam() == 1 ? Status() : ZOLT_E_NO_MEMORY);
}

// Sorted rows, compared with the result of std::stable_sort.
class Sorted : public Fetch {
 protected:
  using Rows = std::vector<std::size_t>;

  // Uploads columns that differ in how often values repeat: "many" hardly ever does, while "few",
  // "kind" and "word" have many ties that only a stable sort resolves as expected. "n" is the row
  // number and must stay the first column, because Expect() and Numbers() read it there.
  void AddMixture(int rows) {
    RowLayout layout;
    for (const TextView name : {U"n", U"few", U"many"}) layout.AddNumVar(name);
    layout.AddChrVar(U"kind", 3);
    layout.AddChrVar(U"word", 12);
    const auto length = static_cast<std::int32_t>(layout.RowLength());
    TableUpload upload(address, "T", *layout.Columns(), {.recordLength = length});
    RowWriter writer(layout);
    // The fixed seed makes repeated runs use the same data.
    std::mt19937_64 random(7);
    // Values whose order is easy to get wrong: three kinds of missing values, both zeros, both
    // infinities and a tiny negative number.
    const double odd[] = {kMissing, skMissVal('_'), skMissVal('B'), -0.0, 0.0, HUGE_VAL, -HUGE_VAL, -1e-300};
    for (int i = 0; i < rows; ++i) {
      const auto any = [&](std::uint64_t below) { return random() % below; };
      // Three of four rows get a whole number from -2 to 2, the others one of the odd values.
      const double few = any(4) ? static_cast<double>(any(5)) - 2 : odd[any(std::size(odd))];
      // One letter repeated 0 to 11 times, so words fit the 12 bytes, can be empty and often share
      // a beginning.
      const std::string word(any(12), static_cast<char>('a' + any(26)));
      writer.Add(i).Add(few).Add(static_cast<double>(random()) / 1e10);
      writer.Add(std::array{"new", "OLD", "", "é"}[any(4)]).Add(word);
      // Sends blocks of 50 rows. The second condition sends the rest when the count isn't a
      // multiple of 50.
      if (i % 50 == 49 || i == rows - 1) upload.Send(writer.Take());
    }
    upload.Finish();
  }

  // Returns the expected order as values of `n`, which identify rows.
  std::vector<double> Expect(const QJTable& table, std::span<const Grouping::Order> order) {
    struct Key {
      const QJTabColumn* column;
      bool isDescending;
    };
    std::vector<Key> keys;
    for (const Grouping::Order& each : order) {
      // The result is dereferenced unchecked, so each sort column must be in the table under
      // exactly this name.
      const auto column = std::ranges::find(table.Columns(), each.column, &QJTabColumn::Name);
      keys.push_back({&*column, each.isDescending});
    }
    Rows rows(table.Rows());
    std::iota(rows.begin(), rows.end(), std::size_t{0});
    std::ranges::stable_sort(rows, [&](std::size_t a, std::size_t b) {
      for (const auto& [column, isDescending] : keys) {
        const int sign = column->IsNumeric() ? CompareNumbers(column->Numbers()[a], column->Numbers()[b])
                                             : CompareBytes(column->TextAt(a), column->TextAt(b));
        // A negative sign puts a first when ascending, a positive one when descending. Equal
        // values fall through to the next key.
        if (sign != 0) return (sign < 0) != isDescending;
      }
      // Rows equal in every key must compare as not less, which lets stable_sort keep their
      // fetched order.
      return false;
    });
    std::vector<double> numbers;
    for (const std::size_t row : rows) numbers.push_back(table.Columns()[0].Numbers()[row]);
    return numbers;
  }
  // Returns the first requested column, which must be numeric. The values are copied because the
  // table ends with this function.
  std::vector<double> Numbers(const RowRequest& query) const {
    const QJTable table = AskRows(address, query);
    const auto numbers = table.Columns()[0].Numbers();
    return {numbers.begin(), numbers.end()};
  }
};

TEST_P(Sorted, RowsMatchAStableSort) {
  AddMixture(70'000);
  const std::vector<std::vector<Grouping::Order>> orders = {{{U"many"}},
                                                            {{U"few", true}},
                                                            {{U"kind"}},
                                                            {{U"word"}, {U"n", true}},
                                                            {{U"kind", true}, {U"few"}},
                                                            {{U"few"}, {U"word", true}, {U"many"}}};
  for (const TextView where : {U"", U"few > 0 or missing(few)"}) {
    const Selection rows{"T", Text(where)};
    const QJTable table = AskRows(address, {rows});
    for (const std::vector<Grouping::Order>& order : orders) {
      const std::vector<double> expected = Expect(table, order);
      EXPECT_TRUE(Numbers({.rows = rows, .columns = {U"n"}, .order = order}) == expected);
      // Rows 900 to 3399, the 2500 rows that both requests below ask for. The filter must leave at
      // least 3400 rows, and about a third of 70,000 pass it.
      const std::vector<double> page(expected.begin() + 900, expected.begin() + 3400);
      EXPECT_TRUE(Numbers({rows, {U"n", U"word"}, 900, 2500, order}) == page);
      const std::int32_t sortOrder = AskSortOrder(address, rows, order);
      // The saved order replaces the list of sort columns, and the page must be the same.
      EXPECT_TRUE(Numbers({rows, {U"n"}, 900, 2500, {}, sortOrder}) == page);
    }
  }
}

// Rows are decompressed or joined on demand.
TEST_P(Sorted, RowsOfCompressedTablesAndViewsAreSortedAlike) {
  AddMixture(70'000);
  // Infinity passes the filter few > 0 but has no partner here, so the view matches "T" only if it
  // keeps rows without a partner.
  AddTable("SIGNS", {{U"few", {-2, 1, 2}}, {U"sign", {-1, 1, 1}}});
  const std::vector<Grouping::Order> order{{U"many", true}};
  const std::vector<Text> columns{U"n", U"word", U"twice"};
  const auto ask = [&](const std::string& table) {
    return AskRows(
        address,
        {.rows = {table, U"few > 0", {U"twice"}, U"twice = 2 * n"}, .columns = columns, .order = order});
  };
  const QJTable expected = ask("T");
  // About 23,000 rows are expected. A small result would not test the sorting of long ones.
  ASSERT_GT(expected.Rows(), 10'000u);
  const std::string view = AskJoin(address, {"T"}, {{"SIGNS", U"few"}}, true);
  const std::string packed = AskCompression(address, {"T"}, CompressionMode::Compress).copy;
  for (const std::string& table : {view, packed})
    EXPECT_EQ(RowLines(ask(table)), RowLines(expected)) << table;

  // Short results are sorted as copies.
  const auto askFirst = [&](const std::string& table) {
    // Ties in "few" reach across both ends of this page, so the tables must also agree on the
    // order of equal rows.
    return RowLines(AskRows(address, {{table}, {U"few", U"n"}, 100, 2000, {{U"few"}}}));
  };
  for (const std::string& table : {view, packed}) EXPECT_EQ(askFirst(table), askFirst("T")) << table;
}

// The General merges by the texts of the sort columns, even if the client doesn't fetch them.
TEST_P(Sorted, RowsWithLongTextsAreMergedInParts) {
  if (GetParam() == 1) GTEST_SKIP() << "Only grids merge sorted rows.";
  AddNumbers(20'000);
  const Selection rows{"T", {}, {U"text"}, U"length text $4000; text = 'x';"};
  // All texts are equal, so a stable sort must return exactly this order.
  const std::vector<double> unsorted = Numbers({.rows = {"T"}, .columns = {U"n"}});
  // Created after the first fetch, so that only the sorted request counts towards the growth.
  const MemoryPeak peak(ProcessIds().front());
  EXPECT_EQ(Numbers({.rows = rows, .columns = {U"n"}, .order = {{U"text"}}}), unsorted);
  // The sort texts alone take 20,000 times 4000 bytes, 80 MB, so they can't all be in memory at
  // once.
  EXPECT_LT(peak.Growth(), 30'000'000);
}

TEST_P(Sorted, SavedOrdersAreReusedByMatchingRequests) {
  AddTable("T", {{U"a", {3, 1, 2}}, {U"b", {1, 1, 1}}});
  const std::int32_t number = AskSortOrder(address, {"T"}, {{U"a"}});
  // Column names are compared regardless of case here too, while another direction or filter makes
  // another order.
  EXPECT_EQ(AskSortOrder(address, {"T"}, {{U"A"}}), number);
  const std::int32_t other = AskSortOrder(address, {"T"}, {{U"a", true}});
  EXPECT_NE(other, number);
  EXPECT_NE(AskSortOrder(address, {"T", U"a > 1"}, {{U"a"}}), number);

  const auto ask = [&](std::int32_t order, const Text& where = {}) {
    return RowLines(AskRows(address, {.rows = {"T", where}, .columns = {U"a"}, .storedOrder = order}));
  };
  EXPECT_THAT(ask(number), ElementsAre("1", "2", "3"));
  // The order was saved without a filter, so a request with one doesn't match it.
  EXPECT_EQ(StatusOfRequest([&] { ask(number, U"a > 1"); }), ZOLT_E_SORT_ORDER_NOT_FOUND);
  EXPECT_EQ(StatusOfRequest([&] { ask(77); }), ZOLT_E_SORT_ORDER_NOT_FOUND);

  // Other requests have more columns but the same rows.
  AskAddColumn(address, "T", U"c", U"c = -a");
  EXPECT_THAT(ask(other), ElementsAre("3", "2", "1"));
  // c is -3, -1, -2 for a = 3, 1, 2, so ascending c means descending a.
  const std::int32_t computed = AskSortOrder(address, {"T"}, {{U"c"}});
  EXPECT_THAT(ask(computed), ElementsAre("3", "2", "1"));
  AskRemoveColumn(address, "T", U"c");
  AskAddColumn(address, "T", U"c", U"c = a");
  // Sorted by the column as it was when the order was created.
  EXPECT_THAT(ask(computed), ElementsAre("3", "2", "1"));
}

// Clients that page through a table aren't affected by changes.
TEST_P(Sorted, SavedOrdersKeepTheRowsUnchanged) {
  AddTable("T", {{U"a", {3, 1, 2, 5}}});
  const Selection some{"T", U"a < 5"};
  const std::int32_t number = AskSortOrder(address, some, {{U"a", true}});
  const auto ask = [&](std::int32_t order, const Selection& rows) {
    return RowLines(AskRows(address, {.rows = rows, .columns = {U"a"}, .storedOrder = order}));
  };
  // The values become 6, 4, 5 and 8, but the saved order still returns the old ones. A new order
  // with the same filter finds only 4.
  AskUpdate(address, {"T"}, U"a = a + 3");
  EXPECT_THAT(ask(number, some), ElementsAre("3", "2", "1"));
  // A request without a filter is accepted as well and gets the rows of the order, not the whole
  // table.
  EXPECT_THAT(ask(number, {"T"}), ElementsAre("3", "2", "1"));
  EXPECT_THAT(ask(number, {"T", U"a < 5", {U"b"}, U"b = 2 * a"}), ElementsAre("3", "2", "1"));
  const std::int32_t next = AskSortOrder(address, some, {{U"a", true}});
  EXPECT_NE(next, number);
  EXPECT_THAT(ask(next, some), ElementsAre("4"));
  EXPECT_THAT(ask(number, some), ElementsAre("3", "2", "1"));

  AskDrop(address, "T");
  AddTable("T", {{U"a", {3, 1, 2, 5}}});
  // The new table has the same name and contents, but orders don't pass from a dropped table to
  // its successor.
  EXPECT_EQ(StatusOfRequest([&] { ask(number, some); }), ZOLT_E_SORT_ORDER_NOT_FOUND);
}

TEST_P(Sorted, SavedOrdersIncludeTheirTemporaryColumns) {
  AddTable("T", {{U"a", {3, 1, 2}}});
  const Selection rows{"T", {}, {U"c"}, U"c = 10 - a;"};
  const std::int32_t number = AskSortOrder(address, rows, {{U"c"}});
  EXPECT_EQ(AskSortOrder(address, rows, {{U"c"}}), number);
  AskAddColumn(address, "T", U"later", U"later = 1");
  // The empty list requests all columns, which must include c, although the request itself doesn't
  // define it.
  for (const std::vector<Text>& columns : {std::vector<Text>{U"c", U"a"}, {}}) {
    const QJTable found = AskRows(address, {.rows = {"T"}, .columns = columns, .storedOrder = number});
    // Qualified because the member function Numbers() hides the free one.
    EXPECT_THAT(zolt::Numbers(found, U"c"), ElementsAre(7, 8, 9));
    EXPECT_THAT(zolt::Numbers(found, U"a"), ElementsAre(3, 2, 1));
  }
}

TEST_P(Sorted, SavedOrdersRespectTheirLimit) {
  AddTable("T", {{U"a", {5, 3, 8, 1, 9, 2, 7, 4, 6}}});
  Selection first{"T"};
  // The limit applies after sorting: the result is the three largest values, not the first three
  // stored ones, 5, 3 and 8.
  first.by.most = 3;
  const std::int32_t number = AskSortOrder(address, first, {{U"a", true}});
  EXPECT_NE(AskSortOrder(address, {"T"}, {{U"a", true}}), number);
  EXPECT_THAT(Ask({.rows = {"T"}, .columns = {U"a"}, .storedOrder = number}), ElementsAre("9", "8", "7"));
}

TEST_P(Sorted, OrdersHaveADirectionForEachColumn) {
  AddTable("T", {{U"a", {1}}});
  Connection connection(address);
  zolt::Ask(connection, action::addSortOrder, {"T"});
  QJPLIM_SORT_PARMS parameters{};
  // The text has one name with its terminator, but nameCount isn't set and no direction is sent.
  parameters.nameChars = 2;
  connection.Write(parameters);
  connection.WriteText(TextView(U"a\0", 2));
  // The progress value 100 comes before the status, even if the request fails.
  EXPECT_EQ(connection.Read<std::int32_t>(), 100);
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(StatusOfRequest([&] { AskSortOrder(address, {"T"}, {}); }), ZOLT_E_NO_MEMORY);
}

TEST_P(Sorted, SavedOrdersOfAPartitionApplyToItOnly) {
  AddMixture(1000);
  Selection byKind{"T"};
  byKind.by.columns = {U"kind"};
  const std::string table = AskPartition(address, byKind);
  const auto ask = [&](std::int32_t action, const std::string& key) {
    QJPLIM_ACTION header = MakeHeader(action, table);
    // Announces the key, which follows the header as a length and its bytes and must be sent
    // before authentication.
    header.flags2 |= flag2::partitionKey;
    Connection connection = ServiceTest::Ask(header);
    connection.Write(static_cast<std::int32_t>(key.size()));
    connection.Write(std::as_bytes(std::span(key)));
    connection.Authenticate();
    return connection;
  };
  const auto sort = [&](const std::string& key) {
    Connection connection = ask(action::addSortOrder, key);
    connection.Write(QJPLIM_SORT_PARMS{.names = {}, .nameCount = 1, .nameChars = 2});
    connection.WriteText(TextView(U"n\0", 2));
    // One byte per sort column, where 1 means descending.
    connection.Write(std::int8_t{1});
    while (connection.Read<std::int32_t>() != 100) continue;
    connection.Expect();
    return connection.Read<std::int32_t>();
  };
  const auto fetch = [&](const std::string& key, std::int32_t order) {
    Connection connection = ask(action::fetchRows, key);
    QJPLIM_FETCH_PARMS parameters{};
    parameters.to = 1000;
    parameters.flags = parameters.kStoredOrder;
    connection.Write(parameters);
    // Read by the service because of kStoredOrder, in place of a list of sort columns.
    connection.Write(order);
    std::vector<double> numbers;
    for (const std::vector<double>& record : ReadRecords(connection).records) numbers.push_back(record.at(0));
    return numbers;
  };
  const std::int32_t order = sort("new");
  EXPECT_EQ(sort("new"), order);
  EXPECT_NE(sort("OLD"), order);
  const std::vector<double> expected = Numbers({{"T", U"kind = 'new'"}, {U"n"}, 0, 1000, {{U"n", true}}});
  // About 250 of the 1000 rows have each kind. The check keeps the comparison below from passing
  // with an almost empty result.
  EXPECT_THAT(expected, SizeIs(testing::Gt(100u)));
  EXPECT_EQ(fetch("new", order), expected);
  EXPECT_EQ(StatusOfRequest([&] { fetch("OLD", order); }), ZOLT_E_SORT_ORDER_NOT_FOUND);
}

TEST_P(Sorted, RowsAreSortedByFormattedTexts) {
  AddTable("T", {{U"a", {9, 10, 21914, kMissing}}});
  const auto ask = [&](const RowRequest& query) { return RowLines(AskRows(address, query)); };
  // Texts are aligned right, so shorter numbers start with more spaces and sort first. The point
  // of the missing value sorts before digits.
  EXPECT_THAT(ask({.rows = {"T"}, .columns = {U"a"}, .order = {{U"a"}}, .formatted = true}),
              ElementsAre("           .", "           9", "          10", "       21914"));
  // Dates count days from 1 January 1960, so 9 is 10JAN1960. The column appears twice, with its
  // own format each time, and both kinds of text lead to the same order here.
  EXPECT_THAT(
      ask({.rows = {"T"}, .columns = {U"a", U"a"}, .order = {{U"a"}}, .formats = {U"DATE9.", U"8.1"}}),
      ElementsAre("        .        .", "10JAN1960      9.0", "11JAN1960     10.0", "31DEC2019  21914.0"));
}

// Sorted inherits the helpers of Fetch but not its tests, so each suite needs its own line.
INSTANTIATE_TEST_SUITE_P(Processes, Sorted, kProcesses);
INSTANTIATE_TEST_SUITE_P(Processes, Fetch, kProcesses);

}  // namespace
}  // namespace zolt
