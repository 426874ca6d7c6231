// Summary statistics by group, from one process and from grids.
#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <random>
#include <set>

#include "client/rows.h"
#include "client/statistics.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// Checks the statistics that the service computes by group, by uploading tables and comparing the
// replies with known results. Rows go through Upload to the service, AskGroupSummary brings back
// the groups, and Describe turns them into texts such as "a/2,3", for two values with the sum 3.
// For random rows, Expect builds the same texts in a loop, so both must agree on padding and
// order. Two tests use AskWith instead and have to read the raw reply in the order in which it
// arrives. Later tests let the service write the statistics to a table, which some of them read
// back with ReadGroups.
class GroupSummaryTest : public ServiceTest {
 protected:
  struct Row {
    std::string region;
    double year, day, units;
  };

  // The columns correspond to the members of Row.
  void Upload(const std::string& name, const std::vector<Row>& rows) const {
    RowLayout layout;
    layout.AddChrVar(U"region", 6);
    for (const TextView column : {U"year", U"day", U"units"}) layout.AddNumVar(column);
    TableUpload upload(address, name, *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
    RowWriter writer(layout);
    for (const Row& row : rows) writer.Add(row.region).Add(row.year).Add(row.day).Add(row.units);
    // A table without rows is finished without sending any data, which OfNoRowsIsEmpty relies on.
    if (!rows.empty()) upload.Send(writer.Take());
    upload.Finish();
  }

  // The fixed seed gives the same rows in each run, since members in braces are evaluated from
  // left to right. Units are eighths from 0 to 12.375, which doubles hold exactly, so the sums
  // don't depend on the order in which they are added.
  static std::vector<Row> MakeRows(int count) {
    std::mt19937 random(3);
    const char* const regions[] = {"North", "East", "", "South", "west"};
    std::vector<Row> rows;
    for (int i = 0; i < count; ++i) {
      const auto draw = [&](unsigned below) { return static_cast<double>(random() % below); };
      rows.push_back({regions[random() % 5], random() % 10 ? 1998 + draw(5) : kMissing, draw(700),
                      random() % 7 ? draw(100) / 8 : kMissing});
    }
    return rows;
  }

  static std::vector<std::string> Describe(const std::vector<GroupStatistics>& groups) {
    std::vector<std::string> texts;
    for (const auto& [keys, columns] : groups) {
      std::string& text = texts.emplace_back();
      for (const std::string& key : keys) (text += TrimRight(std::string_view(key))) += '/';
      text += NumberToText(columns.at(0).n, 12) + "," + NumberToText(columns.at(0).sum, 12);
    }
    return texts;
  }
  // Expected result, computed by a simple loop. Rows for which `keyOf` returns an empty text are left out.
  template <typename KeyOf>
  static std::vector<std::string> Expect(const std::vector<Row>& rows, KeyOf keyOf) {
    // Sorted by the text of the key. This agrees with the numeric order of the service because
    // Number keeps the padding in front, which puts " 9" before "10".
    std::map<std::string, std::pair<double, double>> sums;
    for (const Row& row : rows) {
      const std::string key = keyOf(row);
      if (key.empty()) continue;
      // The group is created before the units are tested. If all its units are missing, it stays
      // in the result with n = 0 and a missing sum, as in "c/0,.".
      auto& [n, sum] = sums[key];
      if (IsMissing(row.units)) continue;
      ++n;
      sum += row.units;
    }
    std::vector<std::string> texts;
    for (const auto& [key, total] : sums) {
      const auto& [n, sum] = total;
      texts.push_back(key + NumberToText(n, 12) + "," + NumberToText(n > 0 ? sum : kMissing, 12));
    }
    return texts;
  }
  // Sends a request in a form that other clients use.
  Connection AskWith(const QJPLIM_ACTION& header, const Text& body) const {
    // The caller must set the lengths in the header to match the body, which follows without a
    // separator. The reply is left unread.
    Connection connection(address);
    connection.Write(header);
    connection.WriteText(body);
    connection.Authenticate();
    connection.Write(QJPLIM_SUMMARY_PARMS{});
    return connection;
  }

  static std::string Number(double value) {
    std::string text(kDecimalWidth, ' ');
    NumberToText(value, text);
    return text + "/";
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, GroupSummaryTest, kProcesses);

const Text kUnits[] = {U"units"};

TEST_P(GroupSummaryTest, MatchesASimpleLoop) {
  const std::vector<Row> rows = MakeRows(20'000);
  Upload("SALES", rows);
  const auto ask = [&](Grouping by, Text where = {}) {
    return Describe(
        AskGroupSummary(address, {.table = "SALES", .where = where, .by = std::move(by)}, kUnits));
  };
  EXPECT_EQ(ask({{U"region"}}),
            Expect(rows, [](const Row& row) { return row.region.empty() ? "" : row.region + "/"; }));
  // Names of columns match in any case. One missing key, either region or year, is enough to leave
  // a row out.
  EXPECT_EQ(ask({{U"REGION", U"year"}}), Expect(rows, [](const Row& row) {
              return row.region.empty() || IsMissing(row.year) ? "" : row.region + "/" + Number(row.year);
            }));
  EXPECT_EQ(ask({.columns = {U"region", U"year"}, .withMissing = true}),
            Expect(rows, [](const Row& row) { return row.region + "/" + Number(row.year); }));
  EXPECT_EQ(ask({{U"day"}}, U"year = 2000"),
            Expect(rows, [](const Row& row) { return row.year == 2000 ? Number(row.day) : ""; }));
  // Repeated columns repeat their texts in the key but form no further groups. Apart from padding,
  // a key looks like 2000/East/7/2000/East.
  EXPECT_EQ(ask({{U"year", U"region", U"day", U"year", U"region"}}), Expect(rows, [](const Row& row) {
              if (row.region.empty() || IsMissing(row.year)) return std::string();
              const std::string begin = Number(row.year) + row.region + "/";
              return begin + Number(row.day) + begin;
            }));
  // Day 0 is 1 January 1960. That leap year has the days 0 to 365, and the largest day, 699, is
  // still in 1961.
  EXPECT_EQ(ask({.columns = {U"day"}, .formats = {U"YEAR4."}}),
            Expect(rows, [](const Row& row) { return row.day < 366 ? "1960/" : "1961/"; }));
  EXPECT_EQ(ask({{U"region"}}, U"year = 1"), std::vector<std::string>());
}

TEST_P(GroupSummaryTest, IsSortedAsRequested) {
  Upload("T", {{"b", 1, 0, 5},
               {"a", 1, 0, 1},
               {"a", 1, 0, 2},
               {"c", 10, 0, kMissing},
               {"d", 9, 0, 3},
               {"d", 9, 0, 9}});
  const auto ask = [&](Grouping by) {
    return Describe(AskGroupSummary(address, {.table = "T", .by = std::move(by)}, kUnits));
  };
  const std::string a = "a/2,3", b = "b/1,5", c = "c/0,.", d = "d/2,12";
  constexpr std::int32_t kSum = 8, kMax = 0x10000;
  EXPECT_THAT(ask({{U"region"}}), ElementsAre(a, b, c, d));
  // A missing sum counts as the lowest, so descending order gives 12, 5, 3 and then c.
  EXPECT_THAT(ask({.columns = {U"region"}, .order = {{U"units", true, kSum}}}), ElementsAre(d, b, a, c));
  EXPECT_THAT(ask({.columns = {U"region"}, .order = {{U"units", false, kMax}}}), ElementsAre(c, a, b, d));
  // Without a statistic, the order follows the number of values: 0 for c, 1 for b, 2 for both a
  // and d. The second column decides this tie in favour of d, as it is descending.
  EXPECT_THAT(ask({.columns = {U"region"}, .order = {{U"units"}, {U"Region", true}}}),
              ElementsAre(c, b, d, a));
  // The limit applies after sorting, so this keeps d and c rather than a and b.
  EXPECT_THAT(ask({.columns = {U"region"}, .order = {{U"region", true}}, .most = 2}), ElementsAre(d, c));
  EXPECT_THAT(ask({.columns = {U"region"}, .most = 3}), ElementsAre(a, b, c));
  // Numbers are sorted numerically.
  EXPECT_THAT(ask({{U"year"}}), ElementsAre(Number(1) + "3,8", Number(9) + "2,12", Number(10) + "0,."));
}

TEST_P(GroupSummaryTest, OfNoRowsIsEmpty) {
  Upload("EMPTY", {});
  EXPECT_TRUE(AskGroupSummary(address, {.table = "EMPTY", .by = {{U"region"}}}).empty());
  EXPECT_TRUE(AskGroupSummary(address, {.table = "EMPTY", .by = {{U"region", U"day"}}}).empty());
}

// Reaching the limit already counts as too many.
TEST_P(GroupSummaryTest, DividesManyNumbersIntoBins) {
  std::vector<Row> rows;
  for (int i = 0; i <= 100; ++i) rows.push_back({i % 2 ? "a" : "b", 0, static_cast<double>(i), 1});
  Upload("T", rows);
  const auto ask = [&](std::int32_t limit, std::int32_t bins, std::vector<Text> columns) {
    return AskGroupSummary(
        address, {.table = "T", .by = {.columns = std::move(columns), .mergeLimit = limit, .bins = bins}},
        kUnits);
  };
  EXPECT_EQ(ask(102, 0, {U"day"}).size(), 101u);
  EXPECT_EQ(ask(101, 0, {U"day"}).size(), 6u);
  // Five bins in each of two regions. The sum of their counts below shows that no row is lost or
  // counted twice.
  const auto bins = ask(50, 5, {U"region", U"day"});
  EXPECT_EQ(bins.size(), 10u);
  double rowsInBins = 0;
  for (const GroupStatistics& group : bins) rowsInBins += group.columns[0].n;
  EXPECT_EQ(rowsInBins, 101);
  EXPECT_EQ(ask(2, 0, {U"region"}).size(), 2u);  // texts can't be binned

  // Values in rows that belong to no group don't count.
  for (int i = 0; i < 100; ++i) rows.push_back({"", 0, 1000.0 + i, 1});
  Upload("MORE", rows);
  // The table has 201 different days, but only 101 of them are in rows with a region. That is
  // below the limit of 102, so nothing is merged.
  const Grouping both{.columns = {U"region", U"day"}, .mergeLimit = 102};
  EXPECT_EQ(AskGroupSummary(address, {.table = "MORE", .by = both}, kUnits).size(), 101u);
}

TEST_P(GroupSummaryTest, GroupsByRepeatedColumnsUpToALimit) {
  Upload("T", {{"a", 1, 1, 1}, {"b", 1, 1, 1}});
  const auto ask = [&](std::size_t times) {
    return AskGroupSummary(address, {.table = "T", .by = {std::vector<Text>(times, U"region")}}, kUnits);
  };
  EXPECT_EQ(ask(3).at(1).keys, std::vector<std::string>(3, "b     "));
  EXPECT_EQ(StatusOfRequest([&] { ask(1001); }), ZOLT_E_NO_MEMORY);
}

TEST_P(GroupSummaryTest, NeverSplitsPartitions) {
  RowLayout layout;
  layout.AddNumVar(U"shop");
  TableUpload upload(address, "PARTS", *layout.Columns(),
                     {.recordLength = 8, .partitionBy = Text(U"shop\0", 5)});
  RowWriter rows(layout);
  for (int i = 0; i < 30; ++i) rows.Add(i);
  upload.Send(rows.Take());
  upload.Finish();
  // No columns are named, as the flag makes the partitions the groups. Their 30 numbers exceed the
  // limit of 10 but stay apart, unlike the days in DividesManyNumbersIntoBins.
  const Grouping byPartition{.mergeLimit = 10, .flags = flag::byPartition};
  EXPECT_EQ(AskGroupSummary(address, {.table = "PARTS", .by = byPartition}).size(), 30u);
}

// The last name in a list needn't be terminated.
TEST_P(GroupSummaryTest, FormatsEachColumn) {
  Upload("T", {{"a", 1, 400, 5}});
  // The formats follow day directly in the body, so only the lengths 10 and 8 in the header tell
  // the two lists apart. They are given explicitly here too, because a literal would otherwise end
  // at its first zero.
  const Text names(U"region\0day", 10), formats(U"$\0YEAR4.", 8);
  QJPLIM_ACTION header = MakeHeader(action::summary, "T");
  header.groupLength = 10;
  header.secondListLength = 8;
  Connection connection = AskWith(header, names + formats);
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 3);
  // The record is read first, as its keyLength says how many bytes of key follow. Day 400 is in
  // 1961, and with a zero after each text the key has 6 + 1 + 4 + 1 = 12 bytes. The escape \000
  // uses up all three octal digits, so 1961 stays separate.
  EXPECT_EQ(connection.Read<std::string>(connection.Read<QJPLIM_VARINFO>().keyLength),
            std::string("a     \0001961\0", 12));
}

TEST_P(GroupSummaryTest, TruncatesTextsByCharacters) {
  Upload("T", {{"A\u00E9", 1, 1, 5}, {"Ab", 1, 1, 6}, {"Abc", 1, 1, 7}});
  // The accented letter takes two bytes in UTF-8, and a cut after two bytes would split it. Ab and
  // Abc share the text Ab, with the sum 6 + 7 = 13.
  const Selection byBeginning{.table = "T", .by = {{U"region"}, {U"$2."}}};
  EXPECT_THAT(Describe(AskGroupSummary(address, byBeginning, kUnits)), ElementsAre("Ab/2,13", "A\u00E9/1,5"));
}

using TableOfGroups = std::map<std::string, std::vector<double>>;

// Returns the rows of a result table: the numbers by key.
TableOfGroups ReadGroups(const ServerAddress& server, const std::string& table) {
  TableOfGroups groups;
  const QJTable rows = AskRows(server, {{table}});
  for (std::size_t row = 0; row < rows.Rows(); ++row) {
    std::string key;
    std::vector<double> numbers;
    for (const QJTabColumn& column : rows.Columns()) {
      // Names ending in _f hold formatted keys, and _Column_ names the summarized column. Numeric
      // keys such as day are also stored by value, but lack the leading underscore that marks
      // statistics below.
      const bool isKey = column.Name().ends_with(U"_f") || column.Name() == U"_Column_";
      if (isKey) (key += column.TextAt(row)) += '/';
      if (column.IsNumeric() && column.Name().starts_with(U'_')) numbers.push_back(column.Numbers()[row]);
    }
    EXPECT_TRUE(groups.emplace(key, numbers).second) << key;
  }
  return groups;
}

void ExpectSame(const TableOfGroups& found, const TableOfGroups& expected) {
  // A fatal assertion leaves only this function, not the test that called it. With equal sizes,
  // finding each expected key also rules out surplus ones.
  ASSERT_EQ(found.size(), expected.size());
  for (const auto& [key, numbers] : expected) {
    ASSERT_TRUE(found.contains(key)) << key;
    EXPECT_THAT(found.at(key), testing::Pointwise(testing::NanSensitiveDoubleNear(1e-6), numbers)) << key;
  }
}

TEST_P(GroupSummaryTest, CanBeATable) {
  Upload("SALES", MakeRows(5'000));
  const std::vector<Text> columns{U"units", U"day"};
  const Selection query{
      .table = "SALES",
      .by = {.columns = {U"region", U"day", U"region"}, .formats = {U"", U"YEAR4."}, .withMissing = true}};
  TableOfGroups expected, expectedWide;
  for (const auto& [keys, records] : AskGroupSummary(address, query, columns)) {
    std::string key;
    for (const std::string& text : keys) (key += TrimRight(std::string_view(text))) += '/';
    for (const QJPLIM_VARINFO& record : records) {
      std::vector<double> numbers;
      // Numbers are compared by position, so this must be the order of the columns in the table.
      for (double QJPLIM_VARINFO::*const value :
           {&QJPLIM_VARINFO::min, &QJPLIM_VARINFO::max, &QJPLIM_VARINFO::n, &QJPLIM_VARINFO::nMiss,
            &QJPLIM_VARINFO::mean, &QJPLIM_VARINFO::sum, &QJPLIM_VARINFO::std, &QJPLIM_VARINFO::stdErr,
            &QJPLIM_VARINFO::var, &QJPLIM_VARINFO::uss, &QJPLIM_VARINFO::css, &QJPLIM_VARINFO::cv,
            &QJPLIM_VARINFO::t, &QJPLIM_VARINFO::prT}) {
        numbers.push_back(record.*value);
      }
      // The wide form has one row for each group, with 14 numbers for units and then 14 for day.
      // The other form has a row for each pair of group and column, hence 5 regions * 2 years * 2
      // columns = 20.
      std::ranges::copy(numbers, std::back_inserter(expectedWide[key]));
      expected[key + (FieldText(record.name) == U"day" ? "day/" : "units/")] = numbers;
    }
  }
  ASSERT_EQ(expected.size(), 20u);
  const std::string made = AskSummaryTable(address, query, columns);
  ExpectSame(ReadGroups(address, made), expected);
  ExpectSame(ReadGroups(address, AskSummaryTable(address, query, columns, SummaryRows::OfGroups)),
             expectedWide);

  const TableDescription table = AskTable(address, made);
  // The second use of region gets a name of its own, region3. The length counts three terminated
  // names: 7 + 4 + 8.
  EXPECT_EQ(table.partitionBy, Text(U"region\0day\0region3\0", 19));
}

TEST_P(GroupSummaryTest, DistinguishesLongColumnNames) {
  // The names differ only in their 29th and last character. If _Mean_ were put in front and the
  // end cut off, both could get the same name.
  const Text alike = U"average_household_income_202", first = alike + U'3', second = alike + U'4';
  AddTable("T", {{U"shop", {1, 1}}, {first, {3, 5}}, {second, {7, 9}}});
  const std::vector<Text> columns{first, second};
  const QJTable rows = AskRows(
      address,
      {{AskSummaryTable(address, {.table = "T", .by = {{U"shop"}}}, columns, SummaryRows::OfGroups)}});
  std::set<Text> names;
  std::vector<double> means;
  for (const QJTabColumn& column : rows.Columns()) {
    EXPECT_TRUE(names.insert(column.Name()).second);
    if (column.Name().starts_with(U"_Mean_")) means.push_back(column.Numbers()[0]);
  }
  EXPECT_THAT(means, ElementsAre(4, 8));
}

TEST_P(GroupSummaryTest, ShowsTheSmallestValueOfEachTextInTables) {
  std::vector<Row> rows;
  for (int i = 0; i < 100'000; ++i) {
    // Day 0 occurs only in the first row, and the other days, 1 to 365, are in 1960 too. Still,
    // all 40 groups are expected to show 0, because the smallest value is taken for each text
    // across the table, not within the group.
    rows.push_back({std::to_string(i / 2500), 1, i == 0 ? 0.0 : 1 + i % 365, 1});
  }
  Upload("T", rows);
  const std::string made =
      AskSummaryTable(address, {.table = "T", .by = {{U"region", U"day"}, {U"", U"YEAR4."}}}, kUnits);
  const QJTable groups = AskRows(address, {{made}});
  EXPECT_EQ(groups.Columns()[2].Name(), U"day");
  EXPECT_EQ(groups.Rows(), 40u);
  EXPECT_THAT(groups.Columns()[2].Numbers(), testing::Each(0));
}

// Numbers that differ only after the 15th digit share a text.
TEST_P(GroupSummaryTest, ShowsTheSmallestNumberOfEachTextBesideOtherKeys) {
  // 2^-52 is the distance from 1 to the next double. Group a has only larger neighbours of the
  // least number, yet shows that one from b, since their texts are equal.
  constexpr double kNext = 0x1p-52, least = 1 + kNext;
  Upload("T", {{"a", 1, 0, 1 + 3 * kNext}, {"a", 1, 0, 1 + 2 * kNext}, {"b", 1, 0, least}, {"b", 1, 0, 2}});
  const std::string made =
      AskSummaryTable(address, {.table = "T", .by = {{U"region", U"units"}}}, kUnits, SummaryRows::OfGroups);
  const QJTable groups = AskRows(address, {{made}});
  EXPECT_EQ(groups.Columns()[2].Name(), U"units");
  EXPECT_THAT(groups.Columns()[2].Numbers(), testing::UnorderedElementsAre(least, least, 2));
}

TEST_P(GroupSummaryTest, FailsAtTheLimitOfGroups) {
  Upload("T", {{"a", 1, 0, 5}, {"b", 1, 0, 1}, {"c", 1, 0, 2}});
  for (const auto& [limit, message] :
       {std::pair{4, U""}, {3, U"The request failed, because it reached its limit of 3 groups."}}) {
    QJPLIM_ACTION header = MakeHeader(action::summary, "T");
    // With this flag, the count in the header is the limit of groups. Three groups pass with a
    // limit of 4 and fail with 3, and even then a number, 0, follows the status.
    header.flags2 |= flag2::groupLimit;
    header.actionCount = limit;
    header.groupLength = 7;
    Connection connection = AskWith(header, {U"region\0", 7});
    const StatusReply reply = connection.ReadStatus();
    EXPECT_EQ(reply.status, limit == 4 ? Status() : ZOLT_W_GROUP_LIMIT);
    EXPECT_EQ(reply.message, message);
    EXPECT_EQ(connection.Read<std::int32_t>(), limit == 4 ? 9 : 0);
  }
}

}  // namespace
}  // namespace zolt
