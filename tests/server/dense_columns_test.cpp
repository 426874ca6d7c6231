// Results must not depend on whether values are read from rows or from cached columns.
#include <cmath>

#include "actions/stats/wire.h"
#include "client/changes.h"
#include "client/derived.h"
#include "client/distributions.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "client/models.h"
#include "client/pairs.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/signature.h"
#include "request/wire.h"
#include "tables/columns/cached_columns.h"
#include "tables/columns/row_layout.h"
#include "tests/row_lines.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

// Each test runs on a new table T of 60,000 rows. AllResults gathers the answers of many commands
// as bytes, and ExpectTheSame compares a first reading with later ones. The expected values come
// from that first reading and not from constants, so the data can change without new expectations.
class DenseColumnTest : public GridTest, public testing::WithParamInterface<int> {
 protected:
  // The server starts with this key, and AskFiltered signs its token with the same one. Both must
  // match for the token to be accepted.
  static constexpr std::uint64_t kSigningKey = 4711;

  DenseColumnTest() {
    Start({.threads = 3, .signingKey = kSigningKey, .memoryPercent = 100}, GetParam() - 1);
    layout.AddChrVar(U"kind", 8);
    // The layout must be complete before the upload, which takes the columns and the row length
    // from it. Rows() adds values in exactly this order.
    for (const auto& [name, width] : kTexts) layout.AddChrVar(name, width);
    // With eight bytes for a number and no padding counted, `hundred` takes 100 of 211 bytes.
    // Without this column it would take 100 of 161, more than half, and would no longer be cached.
    layout.AddChrVar(U"filling", 50);  // columns that fill half of the row aren't cached
    for (const TextView name : {U"x", U"y", U"z", U"rate"}) layout.AddNumVar(name);
    TableUpload upload(address, "T", *layout.Columns(), {.recordLength = Length()});
    for (int row = 0; row < 60'000; row += 20'000) upload.Send(Rows(row, 20'000));
    upload.Finish();
  }

  static constexpr std::pair<TextView, std::int32_t> kTexts[] = {
      {U"three", 3}, {U"five", 5}, {U"thirteen", 13}, {U"hundred", 100}};

  std::int32_t Length() const { return static_cast<std::int32_t>(layout.RowLength()); }
  // Sums of the numbers depend on the order of addition. Rates have few distinct values, including two kinds
  // of missing values and -0, until some later rows contain many.
  std::vector<std::byte> Rows(int first, int count) const {
    // The kind changes every 7 rows and repeats after 28: rows 0 to 6 are red, 14 to 20 are blank.
    static constexpr std::string_view kKinds[] = {"red", "green", "", "blue"};
    RowWriter rows(layout);
    for (int row = first; row < first + count; ++row) {
      rows.Add(kKinds[row / 7 % 4]);
      for (const auto& [name, width] : kTexts) {
        // One letter fills the whole width and changes every five rows. Row 12 has 12 / 5 % 4 = 2,
        // so `three` is "ccc".
        rows.Add(std::string(static_cast<std::size_t>(width), static_cast<char>('a' + row / 5 % 4)));
      }
      rows.Add("").Add(row % 17 == 3 ? kMissing : std::sqrt(row) / 3);
      // `y` has 90 distinct values, from 0 to 89 / 7.
      rows.Add(row % 90 / 7.).Add(std::cos(row) * 1e6);
      const double few[] = {-0.0, 0.1, kMissing, 1 / 3., MissingOfRank(5), 0.0, 2.5};
      // Many values occur in rows 33,001 to 39,999 and 53,001 to 59,999 only. The first block of
      // 20,000 rows has none of them, and neither have the rows that the test appends from 100,000
      // on.
      rows.Add(row > 30'000 && row % 20'000 > 13'000 ? std::sin(row) : few[row / 3 % 7]);
    }
    return rows.Take();
  }

  // Returns the summary for a grant with this row filter.
  std::vector<QJPLIM_VARINFO> AskFiltered(const Text& filter) const {
    QJPLIM_ACTION header = MakeHeader(action::summary, "T");
    header.flags |= flag::isSigned;
    Connection connection(address);
    connection.Write(header);
    const std::string token = MakeToken(kSigningKey, {.action = action::summary, .rowFilter = filter});
    // The server reads the length first, then as many bytes of the token. The filter travels only
    // in the token; the parameters sent later don't contain it.
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.Authenticate();
    WriteWithNames(connection, QJPLIM_SUMMARY_PARMS(), {});
    connection.Expect();
    return connection.Read<std::vector<QJPLIM_VARINFO>>(connection.Read<std::int32_t>());
  }

  // Returns the results of all queries, including every bit.
  std::string AllResults() const {
    std::string all;
    // Copies the records as raw bytes. Comparing doubles instead would treat -0 and 0 as equal,
    // and a NaN as different from itself.
    const auto add = [&](const auto& records) {
      all.append(reinterpret_cast<const char*>(records.data()), records.size() * sizeof(*records.data()));
    };
    const auto addGroups = [&](const std::vector<GroupStatistics>& groups) {
      for (const GroupStatistics& group : groups) {
        for (const std::string& key : group.keys) all += key + '\n';
        add(group.columns);
      }
    };
    // `y > 3.5` keeps rows whose number modulo 90 is at least 25, as 24 / 7 is 3.43 and 25 / 7 is
    // 3.57.
    const Selection rows{"T"}, some{"T", U"y > 3.5 and kind ~= 'red'"};
    // The loop runs a different number of times for each row: 890 becomes 296.7 and then 98.9,
    // while 50 stays as it is.
    const Selection made{"T", U"x < 70", {U"r"}, U"r = x * y; do while (r > 100); r = r / 3; end;"};
    for (const Selection& each : {rows, some}) add(AskSummary(address, each));
    add(AskSummary(address, made, std::array{Text(U"r"), Text(U"z")}));
    add(AskSummary(address, {"T", U"rate <= 0.1 and x > 9 and rate ~= 0", {U"s"}, U"s = rate * x + y"},
                   std::array{Text(U"rate"), Text(U"s")}));
    for (const auto& [name, width] : kTexts) {
      // "bbb" sorts before 'bz' and "ccc" after it, so `f` is 1 for the letters c and d at every
      // width.
      const Text program = U"f = 0; if " + Text(name) + U" > 'bz' then f = 1;";
      add(AskSummary(address, {"T", U"", {U"f"}, program}, std::array{Text(U"f")}));
      const std::string derived = AskDerive(address, {.rows = {"T"}, .program = program});
      add(AskSummary(address, {derived}));
      // AllResults runs many times on one server, so it removes the tables that it makes.
      AskDrop(address, derived);
    }
    const ModelResult best =
        AskOptimum(address, some, {.program = U"f = 0; if five > 'bz' then f = y; _objfnc_ = -(f - m)**2;"});
    for (const QJTable& table : best.tables) {
      for (const std::string& line : RowLines(table)) all += line + '\n';
    }
    add(AskFiltered(U"y < 7 and kind in ('red' 'blue')"));
    add(AskCorrelations(address, some));
    for (const TextView key : {U"kind", U"y", U"rate"}) {
      Selection groups = some;
      groups.by.columns = {Text(key)};
      addGroups(AskGroupSummary(address, groups, std::array{Text(U"x"), Text(U"z")}));
    }
    for (const ColumnLevels& column : AskFrequencies(address, rows, std::array{Text(U"kind"), Text(U"y")})) {
      for (const Level& level : column.levels) (all += level.text) += std::to_string(level.rows);
    }
    for (const Selection& each : {rows, some}) {
      const CrossTabResult table =
          AskCrossTab(address, each, {.rows = {.column = U"kind"}, .columns = {.column = U"y"}}).at(0);
      for (const std::string& label : table.columns.labels) all += label;
      add(table.cells.at(0));
    }
    for (const PercentileInGroup& found :
         AskPercentiles(address, some, std::array{Text(U"z")}, std::array{5.0, 50.0, 99.0})) {
      add(std::array{found.value});
    }
    return all;
  }

  // Releasing the cached columns first lets the first reading start from rows. The three
  // repetitions can then use what was cached meanwhile.
  void ExpectTheSame() const {
    (void)CachedColumns::ReleaseUnused();
    const std::string fromRows = AllResults();
    for (int again = 0; again < 3; ++again) EXPECT_TRUE(AllResults() == fromRows);
    // Without this check the test would also pass if nothing was ever cached.
    EXPECT_GT(CachedColumns::AllBytes(), 0u);
  }

  RowLayout layout;
};

// The steps build on each other, and each one is followed by a new comparison, so columns cached
// before a change must not show up in results after it.
TEST_P(DenseColumnTest, GiveIdenticalResultsAfterAllChanges) {
  ExpectTheSame();
  TableAppend more(address, "T", {Length()});
  more.Send(Rows(100'000, 9'000));
  more.Finish();
  ExpectTheSame();
  // 'grey' isn't among the kinds that Rows() writes, so the update brings in a new text as well as
  // new numbers.
  AskUpdate(address, {"T", U"y > 9"}, U"x = x / 7; kind = 'grey';");
  ExpectTheSame();
  AskDeleteRows(address, {"T", U"z > 500000"});
  ExpectTheSame();
  // `y` is never negative, so the divisor is at least 1.
  AskAddColumn(address, "T", U"ratio", U"ratio = x / (y + 1); if kind = 'grey' then ratio = .;");
  ExpectTheSame();
  AskDeleteRows(address, {"T"}, DeleteMode::Restore);
  ExpectTheSame();
}
INSTANTIATE_TEST_SUITE_P(, DenseColumnTest, testing::Values(1, 3));

}  // namespace
}  // namespace zolt
