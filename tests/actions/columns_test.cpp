// Computed columns and clauses as seen by clients.
#include <gmock/gmock.h>

#include <cmath>

#include "client/changes.h"
#include "client/columns.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tables/columns/computed.h"
#include "tables/partitions.h"
#include "tests/actions/actions_fixture.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

// Checks computed columns from two sides: through requests of a client, and through the table list
// that the service itself keeps. Tests publish a table "T" in the fixture's layout, add formulas
// to it and count the rows that match clauses over the new columns. The values of a row follow
// from its index alone, so expected counts don't depend on how the rows are split into parts or
// compressed. Order matters between formulas: a column has to exist before another formula reads
// it, and can't be removed before that other one is gone.
class ColumnsTest : public ActionsTest {
 protected:
  // MakeRows adds its values in this order, so a column added here needs a value at the same
  // position there.
  ColumnsTest() {
    for (const TextView name : {U"i", U"a", U"b"}) layout.AddNumVar(name);
    layout.AddChrVar(U"kind", 5);
  }

  // Same rows as in clause_counts.sql.
  std::vector<std::byte> MakeRows(int from, int to) const {
    static constexpr std::string_view kKinds[] = {"", "new", "old", "used"};
    std::vector<std::byte> rows;
    // `a` runs from -200 to 799 and `b` from -50 to 199, while `kind` changes every 7 rows. Row 7
    // gets a = 259 - 200 = 59, b = 637 % 250 - 50 = 87 and the kind "new". Row 3 has no `a`, and
    // row 5 no `b`.
    for (int i = from; i < to; ++i) {
      const auto row = RowWriter(layout)
                           .Add(i)
                           .Add(i % 11 == 3 ? kMissing : i * 37 % 1000 - 200)
                           .Add(i % 13 == 5 ? kMissing : i * 91 % 250 - 50)
                           .Add(kKinds[i / 7 % 4])
                           .Take();
      rows.insert(rows.end(), row.begin(), row.end());
    }
    return rows;
  }

  // `label` reads `ratio`, so `ratio` has to be added first. `part` is a variable of the formula
  // and doesn't become a column. Row 0 has a = -200 and b = -50, hence the ratio 4 and the label
  // "high". Row 7 has the ratio 59 / 87 and the label "NEW".
  void AddRatioAndLabel() const {
    AskAddColumn(address, "T", U"ratio", U"ratio = a / b");
    AskAddColumn(address, "T", U"label",
                 U"length label $8; part = upper(kind); label = part; if ratio > 2 then label = 'high';");
  }
  std::int64_t Count(const Text& where) const { return AskNumRows(address, {"T", where}); }
  double Sum(const Text& column) const { return AskSummary(address, {"T"}, std::array{column}).at(0).sum; }

  TableList& Tables() const { return instance->Data<LoadedTables>().list; }
  // The result shares ownership of the table, so a test can go on looking at this state after a
  // request has put another one in its place.
  SharedTable Find(std::string_view name) const {
    SharedTable table;
    EXPECT_TRUE(Tables().Find(name, table).Ok());
    return table;
  }

  RowLayout layout;
};

TEST_F(ColumnsTest, ClausesMatchThoseOfAnotherDatabase) {
  // A missing number is less than any other, so `a < 0` also counts rows without `a`. `ratio` is
  // missing where an operand is missing or `b` is 0: 909 rows lack `a`, 769 lack `b`, 69 of these
  // lack both, and 33 others have b = 0, which makes 909 + 769 - 69 + 33 = 1642.
  constexpr struct {
    TextView where;
    std::int64_t rows;
  } kCases[] = {
      {U"a > 100 and b < 50", 2812},
      {U"a < 0", 2727},
      {U"missing(b)", 769},
      {U"kind = 'new' and mod(i, 2) = 1", 1428},
      {U"kind = ' ' or kind > 'old'", 5002},
      {U"ratio > 2", 4237},
      {U"Ratio = .", 1642},
      {U"ratio < 0.5 and not missing(ratio)", 3018},
      {U"label in ('high' 'NEW') and a ~= 17", 5681},
      {U"label = '' and a >= 0", 845},
      {U"substr(label, 2, 1) = 'L'", 1439},
      {U"twice > 150", 1969},
      {U"loud = 'high!' and twice < 0", 161},
      {U"some", 2812},
  };
  // These columns exist for one request only and build on the stored formulas. `some` gets no
  // value where its condition is false, and a missing value doesn't satisfy a clause, so `some`
  // alone selects the same 2812 rows as the first case.
  const TextView program = U"twice = 2 * ratio + b; loud = label || '!'; if a > 100 and b < 50 then some = 1";
  for (const bool compress : {false, true}) {
    UseThreads(3);
    // Parts of very different sizes, with 10, 8990 and 1000 rows, have to give the same counts as
    // one part would.
    Publish("T", layout, {MakeRows(0, 10), MakeRows(10, 9000), MakeRows(9000, 10'000)}, compress);
    AddRatioAndLabel();
    for (const auto& [where, rows] : kCases) {
      const Selection selection{"T", Text(where), {U"twice", U"loud", U"some"}, Text(program)};
      EXPECT_EQ(AskNumRows(address, selection), rows) << ToUtf8(where);
    }
    const Text column[] = {U"ratio"};
    const QJPLIM_VARINFO ratio = AskSummary(address, {"T", U"label = 'high'"}, column).at(0);
    // This is the count of `ratio > 2` above, because "high" is assigned under just that
    // condition.
    EXPECT_EQ(ratio.n, 4237);
    EXPECT_NEAR(ratio.sum, 61433.9171009169, 1e-8);
  }
}

// Formulas can't delete rows or skip the formulas of other columns.
TEST_F(ColumnsTest, DontStopEachOther) {
  Publish("T", layout, {MakeRows(0, 1000)});
  // `delete` ends the formula for a row but keeps the row and the value assigned so far. Rows 0 to
  // 9 reach the last statement and get 2, the other 990 keep 1.
  AskAddColumn(address, "T", U"few", U"few = 1; if i >= 10 then delete; few = 2");
  // `return` leaves `next` at i, since the assignment of 0 is not reached.
  AskAddColumn(address, "T", U"next", U"next = i; return; next = 0");
  AskAddColumn(address, "T", U"last", U"last = few + next");
  EXPECT_EQ(Sum(U"few"), 2 * 10 + 990);
  // Had an early end of `few` or `next` also stopped the formulas after it, `last` would be
  // missing in some rows.
  EXPECT_EQ(Count(U"last = few + i"), 1000);
}

// A variable of a formula stays separate from columns, even if a column with its name is added later.
TEST_F(ColumnsTest, HaveSeparateVariables) {
  Publish("T", layout, {MakeRows(0, 1000)});
  // `t` is a number here and a text in the next formula, and `w` is an array here and a plain
  // variable there. `t` doesn't keep its value between rows, so `odd` is missing for the 500 even
  // values of i.
  AskAddColumn(address, "T", U"odd", U"array w{1} _temporary_; if mod(i, 2) = 1 then t = i; odd = t;");
  AskAddColumn(address, "T", U"few", U"length t $4; if i < 10 then t = 'few'; w = t; few = w;");
  // From here on `t` is a column, too. The two earlier formulas must go on using their own `t`, or
  // `odd` would become -1.
  AskAddColumn(address, "T", U"t", U"t = -1; w = 7;");
  AskAddColumn(address, "T", U"after", U"after = odd + t;");
  EXPECT_EQ(Count(U"odd = i"), 500);
  EXPECT_EQ(Count(U"missing(odd)"), 500);
  EXPECT_EQ(Count(U"few = 'few'"), 10);
  EXPECT_EQ(Count(U"few = ''"), 990);
  EXPECT_EQ(Count(U"t = -1"), 1000);
  // For odd i, `after` is i + (-1). For even i it is missing, like `odd`.
  EXPECT_EQ(Count(U"after = i - 1"), 500);
}

// A formula may fail for rows that are added later. One that carries values from row to row is only computed
// when its column is needed.
TEST_F(ColumnsTest, AreMissingWhereTheirFormulasFail) {
  Publish("T", layout, {MakeRows(0, 1000)});
  // The array has elements for i up to 999, so all 1000 present rows succeed and the column can be
  // added. In a row that fails, the result is missing even though `one = 1` has run before.
  AskAddColumn(address, "T", U"one",
               U"array t{1000} _temporary_; one = 1; t{i + 1} = a; one = t{i + 1} = a;");
  // Temporary arrays keep their elements from row to row: row 0 sets t{1}, and later rows read
  // "yes" from it.
  AskAddColumn(address, "T", U"word",
               U"array t{1000} $3 _temporary_; word = 'no'; t{i + 1} = 'yes'; word = t{1};");
  AskAddColumn(address, "T", U"last", U"last = one + 1");
  TableAppend more(address, "T", {static_cast<std::int32_t>(layout.RowLength())});
  // The values 998 and 999 of i are there a second time and still fit the arrays. 1000 to 1002
  // don't, so 1005 - 3 = 1002 rows have values.
  more.Send(MakeRows(998, 1003));
  more.Finish();
  // Tells whether the cached values were computed for the rows that the table has now. It looks
  // the table up anew each time, because appending changes its file.
  const auto isKnown = [&] {
    const SharedTable table = Find("T");
    return table->computed->CachedValues()->BelongTo(table->file);
  };
  // This clause needs no computed column, so it must come before those that do: they bring the
  // cache up to date.
  EXPECT_EQ(Count(U"i >= 0"), 1005);
  EXPECT_FALSE(isKnown());
  EXPECT_EQ(Count(U"missing(one) and missing(last)"), 3);
  EXPECT_TRUE(isKnown());
  EXPECT_EQ(Count(U"one = 1 and last = 2"), 1002);
  EXPECT_EQ(Count(U"word = 'yes'"), 1002);
  EXPECT_EQ(Count(U"word = ''"), 3);
}

TEST_F(ColumnsTest, AreListedAfterStoredColumns) {
  Publish("T", layout, {MakeRows(0, 10)});
  AddRatioAndLabel();
  const std::vector<ColumnInfo> columns = AskColumnInfo(address, "T");
  ASSERT_EQ(columns.size(), 6u);
  const QJPLIM_COLINFO& ratio = columns[4].record;
  EXPECT_EQ(FieldText(ratio.name), U"ratio");
  EXPECT_EQ(ratio.type, QJPLIM_COLINFO::kNumeric);
  EXPECT_EQ(FieldText(ratio.formatName), U"BEST");
  // Numbers continue after the four stored columns. Negative offsets, -1 for the first computed
  // column and -2 for the second, distinguish them from columns with a place in the row.
  EXPECT_EQ(ratio.number, 5);
  EXPECT_EQ(ratio.offset, -1);
  const QJPLIM_COLINFO& label = columns[5].record;
  EXPECT_EQ(label.type, QJPLIM_COLINFO::kCharacter);
  EXPECT_EQ(label.length, 8);
  EXPECT_EQ(label.offset, -2);
  const Text length[] = {U"ComputedColLength"};
  // 8 bytes for the number `ratio` and 8 for the text `label`.
  EXPECT_EQ(AskSummary(address, {"_T_TABLEMEMORY"}, length).at(0).sum, 16);
}

TEST_F(ColumnsTest, ThatFailLeaveTheTableAsItWas) {
  Publish("T", layout, {MakeRows(0, 1000)});
  AddRatioAndLabel();
  constexpr struct {
    TextView name, program;
    Status status;
    TextView message;
  } kCases[] = {
      {U"x", U"", ZOLT_E_EXPRESSION_MISSING, U"has no formula"},
      {U"RATIO", U"ratio = 1", ZOLT_E_VAR_EXISTS, U"exists already"},
      {U"x", U"x = a +", ZOLT_E_PROGRAM_INVALID, U"Line 1, column 8"},
      {U"x", U"x = a +\n c", ZOLT_E_PROGRAM_INVALID, U"Line 2, column 2: \"c\""},
      {U"x", U"y = a", ZOLT_E_PROGRAM_WITHOUT_OUTPUT, U"assigns no value"},
      {U"x", U"x = a; b = 2", ZOLT_E_PROGRAM_ASSIGNS_INPUT, U"\"b\""},
      {U"x", U"x = a; ratio = 2", ZOLT_E_PROGRAM_ASSIGNS_INPUT, U"\"ratio\""},
      {U"x", U"x = part", ZOLT_E_PROGRAM_INVALID, U"\"part\" is never assigned a value"},
      {U"x", U"array t{2} _temporary_; t{i} = 1; x = 1", ZOLT_E_PROGRAM_FAILED, U"array"},
  };
  // Names are compared without regard to case, so "RATIO" exists already. Positions count from 1:
  // "x = a +" has seven characters, and the missing operand is reported at column 8. The last case
  // fails at once because present rows, such as the first with i = 0, lie outside of t{1} and
  // t{2}.
  for (const auto& [name, program, status, message] : kCases) {
    const StatusReply reply =
        Failure([&, &column = name, &formula = program] { AskAddColumn(address, "T", column, formula); });
    EXPECT_EQ(reply.status, status);
    EXPECT_NE(reply.message.find(message), Text::npos) << ToUtf8(reply.message);
    EXPECT_EQ(AskColumnInfo(address, "T").size(), 6u);
    EXPECT_EQ(Count(U"ratio > 2"), Count(U"label = 'high'"));
  }

  // The same applies to columns of a request.
  const auto count = [&](TextView program) {
    return Failure([&] { AskNumRows(address, {"T", U"x > 1", {U"x"}, Text(program)}); }).status;
  };
  EXPECT_EQ(count(U"x = a; ratio = 2"), ZOLT_E_PROGRAM_ASSIGNS_INPUT);
  const auto rename = [&] { AskNumRows(address, {"T", {}, {U"Label"}, U"label = 1"}); };
  EXPECT_EQ(Failure(rename).status, ZOLT_E_TEMPORARY_COLUMN_EXISTS);
  // The name is refused before the program is found not to assign it.
  EXPECT_EQ(Failure([&] {
              AskNumRows(address, {"T", {}, {U"Label"}, U"x = 1"});
            }).status,
            ZOLT_E_TEMPORARY_COLUMN_EXISTS);
}

using ColumnsSlow = ColumnsTest;

// The alias gives the test a suite name of its own, by which a filter can select it or leave it
// out.
TEST_F(ColumnsSlow, AreStoppedInEndlessLoops) {
  Publish("T", layout, {MakeRows(0, 1000)});
  // `x + 1` adds to `x` itself, which starts at 1 and so never becomes 0, the value that would end
  // the loop.
  const TextView program = U"x = 1; do while(x); x + 1; end;";
  const auto keep = [&] { AskAddColumn(address, "T", U"x", program); };
  const auto use = [&] { AskNumRows(address, {"T", U"x > 1", {U"x"}, Text(program)}); };
  // Both requests run before the first check. The second can define `x` again because the first
  // has failed to add it.
  for (const StatusReply& reply : {Failure(keep), Failure(use)}) {
    EXPECT_EQ(reply.status, ZOLT_E_PROGRAM_FAILED);
    EXPECT_NE(reply.message.find(U"endless loop"), Text::npos);
  }
  EXPECT_EQ(Count(U"i >= 0"), 1000);
}

TEST_F(ColumnsTest, CannotBeRemovedWhileOthersUseThem) {
  Publish("T", layout, {MakeRows(0, 1000)});
  AddRatioAndLabel();
  const auto remove = [&](TextView name) {
    return Failure([&] { AskRemoveColumn(address, "T", name); }).status;
  };
  EXPECT_EQ(remove(U"kind"), ZOLT_E_VAR_NOT_COMPUTED);
  EXPECT_EQ(remove(U"x"), ZOLT_E_TABLE_VAR_NOT_FOUND);
  const std::int64_t high = Count(U"label = 'high'");
  // `label` still reads `ratio`. The refused request must leave both columns usable.
  EXPECT_EQ(remove(U"ratio"), ZOLT_E_PROGRAM_INVALID);
  EXPECT_EQ(Count(U"label = 'high'"), high);

  SharedTable reader = Find("T");
  // A weak pointer doesn't keep the old formulas alive, so it shows when their last user is gone.
  // That is `reader`, which holds the table as it was before the removals.
  const std::weak_ptr<const ComputedColumns> used = reader->computed;
  AskRemoveColumn(address, "T", U"LABEL");
  AskRemoveColumn(address, "T", U"ratio");
  EXPECT_EQ(AskColumnInfo(address, "T").size(), 4u);
  EXPECT_EQ(Failure([&] { Count(U"ratio > 2"); }).status, ZOLT_E_WHERE_UNKNOWN_VAR);
  EXPECT_FALSE(used.expired());
  reader = nullptr;
  EXPECT_TRUE(used.expired());
}

TEST_F(ColumnsTest, AreComputedForNewRowsOnly) {
  Publish("T", layout, {MakeRows(0, 5000)});
  AddRatioAndLabel();
  const SharedTable before = Find("T");
  // Both versions of the table will share this block, and cached values are looked up by block.
  const auto firstBlock = before->file->Blocks()[0].block;
  const char* const values = before->computed->CachedValues()->Of(firstBlock);

  auto grown = std::make_shared<ServerTable>(*before);
  // The change is made by hand, with a new file that takes over the old block and stores 5000 more
  // rows. The count of live rows has to be set before the table is replaced.
  grown->file = std::make_shared<TableFile>(layout.RowLength(), instance->Data<LoadedTables>().Limit());
  grown->file->ShareBlock(firstBlock);
  ASSERT_TRUE(grown->file->AddBufToFile(MakeRows(5000, 10'000)).Ok());
  grown->file->liveRows = grown->file->LocalRows();
  ASSERT_TRUE(Tables().Replace(*before, grown).Ok());
  // The count for all 10,000 rows, half of them computed just now.
  EXPECT_EQ(Count(U"ratio > 2"), 4237);
  // An unchanged address means that the values of the first block were neither computed again nor
  // moved.
  EXPECT_EQ(before->computed->CachedValues()->Of(firstBlock), values);
}

// Totals restart with every partition, and programs can detect its first and last row.
TEST_F(ColumnsTest, SeePartitions) {
  const auto table = Publish("T", layout, {MakeRows(0, 10'000)});
  table->partitionBy = U"kind\0";
  ThreadPool pool(instance->threads, 1);
  ASSERT_TRUE(PartitionTable(pool, *table, *CreateLocale(U"en_US"), Collation::RUX, false).Ok());
  table->file->liveRows = table->file->LocalRows();
  // A sum statement makes `n` the number of the row within its partition.
  AskAddColumn(address, "T", U"n", U"n + 1");
  AskAddColumn(address, "T", U"edge", U"edge = __first_in_partition + 2 * __last_in_partition");
  // `few` keeps its initial value in all partitions. These have 2503 or 2499 rows, so `n` has
  // passed 2400 at the last row of each.
  AskAddColumn(address, "T", U"many", U"retain few 2400; many = n > few;");
  // In each of the 4 partitions the first row adds 1 and the last adds 2.
  EXPECT_EQ(Sum(U"edge"), 4 * 3);
  EXPECT_EQ(Count(U"edge = 1 and n = 1"), 4);
  EXPECT_EQ(Count(U"edge = 2 and many"), 4);
  EXPECT_EQ(Count(U"n > 0"), 10'000);
}

// Makes a catalog with one number format, whose range has a start but no end: from "100" on,
// values are shown as "big".
Text CatalogOf(const char* name, const char* from) {
  const std::string xml = std::string("<formats><format name=\"") + name +
                          "\" type=\"number\"><range from=\"" + from +
                          "\" label=\"big\"/></format></formats>";
  return {xml.begin(), xml.end()};
}

// A request may define formats that its table doesn't have or defines differently.
TEST_F(ColumnsTest, AreFormattedAsTheTableOrTheRequestSays) {
  const auto table = Publish("T", layout, {MakeRows(0, 1000)});
  table->formatCatalogs = {CatalogOf("SIZE", "100"), CatalogOf("OTHER", "200")};
  // Writes the request itself in order to send a catalog with it. Both lengths count characters,
  // and the texts follow the header in the order clause, catalog.
  const auto count = [&](TextView where, const Text& catalog = {}) {
    QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
    header.whereLength = static_cast<std::int32_t>(where.size());
    header.formatCatalogLength = static_cast<std::int32_t>(catalog.size());
    Connection connection(address);
    connection.Write(header);
    connection.WriteText(where);
    connection.WriteText(catalog);
    connection.Authenticate();
    connection.Expect();
    return connection.Read<std::int64_t>();
  };
  EXPECT_EQ(count(U"put(a, size3.) = 'big'"), Count(U"a >= 100"));
  EXPECT_EQ(count(U"put(a, size3.) = 'big'", CatalogOf("SIZE", "500")), Count(U"a >= 500"));
  // The catalog of the request replaces SIZE but doesn't hide OTHER, which still comes from the
  // table.
  EXPECT_EQ(count(U"put(a, other3.) = 'big'", CatalogOf("SIZE", "500")), Count(U"a >= 200"));

  AskAddColumn(address, "T", U"size", U"size = put(a, size3.)");
  // A stored column keeps to the format of its table, whatever the request defines: 100 applies
  // here, not 500.
  EXPECT_EQ(count(U"size = 'big'", CatalogOf("SIZE", "500")), Count(U"a >= 100"));
}

// On request, the output of `put` and warnings are returned as a table, whose name follows the reply.
TEST_F(ColumnsTest, ReturnTheOutputOfTheirPrograms) {
  Publish("T", layout, {MakeRows(0, 5000)});
  AskAddColumn(address, "T", U"quiet", U"quiet = i; put 'not for you';");
  // `nothing` has no value, so `x` is missing in all rows and the clause matches all 5000.
  const TextView program = U"x = i + nothing; put 'row ' i;";
  QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
  header.flags |= flag::computedColumns;
  header.flags2 |= flag2::debugTable;
  // The length of the clause "x = .", which is sent right after the header. The name and the
  // program of the column follow it.
  header.whereLength = 5;
  std::string log;
  {
    Connection connection(address);
    connection.Write(header);
    connection.WriteText(U"x = .");
    connection.Write(QJPLIM_COMPUTEDCOL_PARMS{{U'x'}, static_cast<std::int32_t>(program.size()), {}});
    connection.WriteText(program);
    connection.Authenticate();
    connection.Expect();
    EXPECT_EQ(connection.Read<std::int64_t>(), 5000);
    // The name is preceded by its length.
    log = connection.Read<std::string>(connection.Read<std::int32_t>());
  }
  // 5000 lines from `put` and one warning, which is given once and not for each row. The output of
  // the stored column `quiet` is left out, or there would be 5000 more.
  EXPECT_EQ(AskNumRows(address, {log}), 5001);
  EXPECT_EQ(AskNumRows(address, {log, U"text = 'row 4711'"}), 1);
  EXPECT_EQ(AskNumRows(address, {log, U"index(text, 'is never assigned a value') > 0"}), 1);
}

TEST_F(ColumnsTest, HaveNoSortOrders) {
  Publish("T", layout, {MakeRows(0, 10)});
  Connection connection(address);
  connection.Write(MakeHeader(action::sortOrderInfo, "T"));
  connection.Authenticate();
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 0);
}

}  // namespace
}  // namespace zolt
