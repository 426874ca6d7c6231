// Appending, updating and deleting rows, as seen by the clients of a table.
#include "client/changes.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <numeric>
#include <thread>

#include "client/columns.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/await.h"
#include "tests/relay.h"
#include "tests/service_fixture.h"

// For aggregate initializers of records with mostly zero fields.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ChangesTest : public ServiceTest {
 protected:
  using Values = std::vector<double>;

  ChangesTest() {
    layout.AddNumVar(U"id");
    layout.AddChrVar(U"kind", 3);
    layout.AddNumVar(U"x");
  }

  // Returns rows with id = from, ..., to - 1, alternating kinds a, b, c, and x = 10 * id.
  std::vector<std::byte> Rows(int from, int to) const {
    RowWriter rows(layout);
    for (int id = from; id < to; ++id) {
      rows.Add(id).Add(std::string(1, static_cast<char>('a' + id % 3))).Add(10.0 * id);
    }
    return rows.Take();
  }
  void Load(const std::string& name, int rows, const Text& partitionBy = {}, const Text& orderBy = {},
            bool compress = false) const {
    TableUpload upload(
        address, name, *layout.Columns(),
        {.recordLength = Length(), .compress = compress, .partitionBy = partitionBy, .orderBy = orderBy});
    upload.Send(Rows(0, rows));
    upload.Finish();
  }
  void Append(const std::string& table, int from, int to, int step = 1'000'000) const {
    TableAppend target(address, table, {Length()});
    for (; from < to; from += step) target.Send(Rows(from, std::min(from + step, to)));
    target.Finish();
  }
  std::int32_t Length() const { return static_cast<std::int32_t>(layout.RowLength()); }
  std::int64_t Count(const std::string& table, const Text& where = {}) const {
    return AskNumRows(address, {table, where});
  }
  Values Column(const std::string& table, const Text& column, const Text& where = {}) const {
    const QJTable rows = AskRows(address, {{table, where}, {column}});
    const auto numbers = rows.Columns()[0].Numbers();
    return {numbers.begin(), numbers.end()};
  }
  double Sum(const std::string& table, const Text& column) const {
    return AskSummary(address, {table}, std::array{column}).at(0).sum;
  }
  Values Sorted(const std::string& table, const Text& column, const Text& where = {}) const {
    Values values = Column(table, column, where);
    std::ranges::sort(values);
    return values;
  }
  static Values Numbers(int from, int to) {
    Values numbers(static_cast<std::size_t>(to - from));
    std::iota(numbers.begin(), numbers.end(), from);
    return numbers;
  }

  RowLayout layout;
};
INSTANTIATE_TEST_SUITE_P(Processes, ChangesTest, kProcesses);

MATCHER_P6(HasCounts, rows, live, deleted, purged, changed, restored, "") {
  return arg.rows == rows && arg.live == live && arg.deleted == deleted && arg.purged == purged &&
         arg.changed == changed && arg.restored == restored;
}

TEST_P(ChangesTest, DeleteRestoreAndPurgeRows) {
  for (const bool compress : {false, true}) {
    Load("T", 1000, {}, {}, compress);
    const auto ask = [&](DeleteMode mode, const Text& where = {}) {
      return AskDeleteRows(address, {"T", where}, mode);
    };
    using enum DeleteMode;
    EXPECT_THAT(ask(Delete, U"id < 100"), HasCounts(1000, 900, 100, 0, 100, 0));
    EXPECT_THAT(ask(Delete, U"id < 100"), HasCounts(1000, 900, 100, 0, 0, 0));
    EXPECT_EQ(Count("T"), 900);
    EXPECT_EQ(AskTable(address, "T").info.rows, 900);
    EXPECT_EQ(AskTable(address, "T").deletedRows, 100);
    // Replies to other clients, and those of previous servers, end before that.
    EXPECT_EQ(AskTable(ForOtherClients(address).address, "T").deletedRows, 0);
    EXPECT_THAT(ask(Restore, U"id >= 90"), HasCounts(1000, 910, 90, 0, 0, 10));
    EXPECT_EQ(Sorted("T", U"id", U"id < 92"), Numbers(90, 92));
    EXPECT_THAT(ask(Purge), HasCounts(1000, 910, 0, 90, 90, 0));  // only rows that were deleted already
    EXPECT_THAT(ask(Restore), HasCounts(910, 910, 0, 0, 0, 0));
    EXPECT_EQ(AskTable(address, "T").deletedRows, 0);
    EXPECT_THAT(ask(Delete, U"id < 200"), HasCounts(910, 800, 110, 0, 110, 0));
    EXPECT_THAT(ask(Purge, U"id < 300"), HasCounts(910, 700, 0, 210, 210, 0));  // live and deleted rows
    EXPECT_EQ(Sorted("T", U"id"), Numbers(300, 1000));
    EXPECT_THAT(ask(Delete), HasCounts(700, 0, 700, 0, 700, 0));
    EXPECT_THAT(ask(Purge), HasCounts(700, 0, 0, 700, 700, 0));
    EXPECT_EQ(Count("T"), 0);
    Append("T", 5, 9);
    EXPECT_EQ(Sorted("T", U"id"), Numbers(5, 9));
    AskDrop(address, "T");
  }
}

TEST_P(ChangesTest, UpdateRows) {
  Load("T", 1000);
  AskAddColumn(address, "T", U"half", U"half = x / 2");
  const Relay others = ForOtherClients(address);
  const Text program = U"x = half + 1; if id = 3 then kind = 'wide text';";
  EXPECT_EQ(AskUpdate(others.address, {"T", U"id < 10"}, program, {}, false), 10);
  EXPECT_THAT(Sorted("T", U"x", U"id < 3"), ElementsAre(1, 6, 11));
  EXPECT_THAT(Column("T", U"id", U"kind = 'wid'"), ElementsAre(3));
  EXPECT_EQ(Count("T", U"half = 3"), 1);  // computed from the updated column
  EXPECT_EQ(Count("T"), 1000);

  const double seven = 7;
  const auto row = std::as_bytes(std::span(&seven, 1));
  AskDeleteRows(address, {"T", U"id > 997"});
  EXPECT_EQ(AskUpdate(address, {"T", U"id > 995"}, {8, {U"x"}, {0}}, row), 2);  // skips deleted rows
  EXPECT_EQ(Count("T", U"x = 7"), 2);
  EXPECT_EQ(AskUpdate(address, {"T", U"id > 5000"}, U"x = 1"), 0);
}

// Retained values pass from the last row of a process to the first row of the next one.
TEST_P(ChangesTest, RetainValuesFromRowToRow) {
  constexpr int kRows = 1000;
  Load("T", kRows);
  Append("T", kRows, 2 * kRows);
  const Text program =
      U"length mark $2; retain total 0; retain mark 'no'; total = total + id; x = total; kind = mark; mark = "
      U"'go';";
  EXPECT_EQ(AskUpdate(address, {"T", U"id > 0"}, program), 2 * kRows - 1);
  Values totals(2 * kRows);
  std::iota(totals.begin(), totals.end(), 0);
  std::partial_sum(totals.begin(), totals.end(), totals.begin());
  EXPECT_EQ(Column("T", U"x"), totals);
  EXPECT_THAT(Column("T", U"id", U"kind = 'no'"), ElementsAre(1));
  EXPECT_EQ(StatusOfRequest(
                [&] { AskUpdate(address, {"T"}, U"array a{2} x id; retain n 0; n = n + 1; a{n} = 1;"); }),
            ZOLT_E_PROGRAM_FAILED);
}

TEST_P(ChangesTest, LeaveTheTableUnchangedWhenTheyFail) {
  Load("T", 300, Text(U"kind\0", 5));
  AskAddColumn(address, "T", U"half", U"half = x / 2");
  const double value = 1;
  const auto row = std::as_bytes(std::span(&value, 1));
  const auto update = [&](const Text& program) {
    return StatusOfRequest([&] { AskUpdate(address, {"T"}, program); });
  };
  const auto set = [&](const Text& column, std::int32_t offset = 0) {
    return StatusOfRequest([&] { AskUpdate(address, {"T"}, {8, {column}, {offset}}, row); });
  };
  EXPECT_EQ(update(U"x = y"), ZOLT_E_PROGRAM_INVALID);
  EXPECT_EQ(update(U"y = x"), ZOLT_E_PROGRAM_WITHOUT_OUTPUT);
  EXPECT_EQ(update(U"half = x"), ZOLT_E_WRITE_COMPUTED_COLUMN);
  // The index is out of bounds in the third row.
  EXPECT_EQ(update(U"array a{2} x id; a{id} = 1;"), ZOLT_E_PROGRAM_FAILED);
  EXPECT_EQ(set(U"kind"), ZOLT_E_UPDATE_PARTITION_VAR);
  EXPECT_EQ(set(U"half"), ZOLT_E_WRITE_COMPUTED_COLUMN);
  EXPECT_EQ(set(U"x", 4), ZOLT_E_INVALID_OPTION);  // beyond the end of the client's row
  EXPECT_EQ(set(U"x", -1), ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(update(U"x = 0; kind = 'z'"), ZOLT_E_UPDATE_PARTITION_VAR);
  const Relay others = ForOtherClients(address);
  // For other clients such an assignment has no effect.
  Load("PARTS", 30, Text(U"kind\0", 5));
  EXPECT_EQ(AskUpdate(others.address, {"PARTS"}, U"kind = 'z'; x = -1", {}, false), 30);
  EXPECT_EQ(Count("PARTS", U"x = -1 and kind <> 'z'"), 30);
  // The value for the last row is too long.
  Load("OTHER", 300);
  const Text program = U"x = 0; if id = 299 then kind = 'a' || put(id, 3.);";
  for (const ServerAddress& server : {address, others.address}) {
    const auto change = [&] { AskUpdate(server, {"OTHER"}, U"x = 0; kind = id * 10", {}, false); };
    EXPECT_EQ(StatusOfRequest(change), ZOLT_E_PROGRAM_FAILED);
  }
  const StatusReply reply = Failure([&] { AskUpdate(address, {"OTHER"}, program); });
  EXPECT_EQ(ToUtf8(reply.message), "A value doesn't fit into \"kind\", which holds 3 bytes.");
  EXPECT_EQ(Count("OTHER", U"x = 0"), 1);
  AskUpdate(others.address, {"OTHER"}, program, {}, false);
  EXPECT_EQ(Count("OTHER", U"x = 0"), 300);
  EXPECT_EQ(Count("OTHER", U"kind = 'a29'"), 1);
  EXPECT_EQ(Sum("T", U"x"), 10 * 299 * 150);
}

// They only clear values by missing ones that the program writes or copies.
TEST_P(ChangesTest, KeepValuesWhereCalculationsHaveNoResult) {
  Load("T", 9);
  const struct {
    Text program;
    std::string refusal;
  } refused[] = {
      {U"x = x / id", "\"x\" would lose its value in 1 row,"},
      {U"q = id / (id - 1); r = q; x = r + 1", "\"x\" would lose its value in 1 row,"},
      {U"retain last; x = x / last; last = id", "\"x\" would lose its value in 2 rows,"},
      {U"array v{2} x id; i = 1; v{i} = v{1} / v{2}", "\"x\" would lose its value in 1 row,"},
      {U"array v{3} _temporary_ (1 2 3); x = v{id}", "\"x\" would lose its value in 6 rows,"},
      {U"if id < 3 then q = 1; x = q", "\"x\" would lose its value in 6 rows,"},
      {U"do i = 1 to 2; x = x / (id - i); end", "\"x\" would lose its value in 2 rows,"},
      {U"x = substr(kind, 2)", "\"x\" would lose its value in 9 rows,"},
      {U"t = upper(substr(kind, index(kind, 'b'))); kind = t", "\"kind\" would lose its value in 6 rows,"},
      {U"kind = substr(kind, 1, index(kind, 'b') - 1)", "\"kind\" would lose its value in 9 rows,"},
      {U"kind = substr(kind, 2)", "\"kind\" would lose its value in 9 rows,"},
      {U"kind = left(round(id / id))", "\"kind\" would lose its value in 1 row,"},
  };
  for (const auto& [program, refusal] : refused) {
    const StatusReply reply = Failure([&] { AskUpdate(address, {"T"}, program); });
    EXPECT_THAT(ToUtf8(reply.message), testing::StartsWith(refusal)) << ToUtf8(program);
    EXPECT_EQ(Count("T", U"x = 10 * id and kind in ('a' 'b' 'c')"), 9) << ToUtf8(program);
  }
  const std::pair<Text, Text> accepted[] = {
      {U"x = id / id; if missing(x) then x = 5", U"x = 1 or (x = 5 and id = 0)"},
      {U"kind = substr(kind, index(kind, 'b')); if kind = '' then kind = 'no'", U"kind in ('b' 'no')"},
      {U"retain last; x = last; last = id", U"x = id - 1 or (missing(x) and id = 0)"},
      {U"x = id / id", U"x = 1 or (missing(x) and id = 0)"},  // it was missing before
      {U"kind = x; id = x", U"id = x and (kind = '1' or (missing(kind) and missing(x)))"},
      {U"x = .; kind = ''", U"missing(x) and missing(kind)"},
  };
  for (const auto& [program, result] : accepted) {
    EXPECT_EQ(AskUpdate(address, {"T"}, program), 9);
    EXPECT_EQ(Count("T", result), 9) << ToUtf8(program);
  }
  AskUpdate(address, {"T"}, U"x = 1 / x");
  for (const double x : Column("T", U"x")) EXPECT_EQ(std::bit_cast<std::uint64_t>(x), kMissingBits);

  // Previous and other clients don't ask for that. For the latter, the server is like previous ones.
  Load("U", 9);
  const Relay others = ForOtherClients(address);
  AskUpdate(address, {"U"}, U"x = x / id", {}, false);
  EXPECT_EQ(Count("U", U"missing(x)"), 1);
  const auto update = [&] { AskUpdate(others.address, {"U"}, U"x = 10 / (id - 1)"); };
  EXPECT_EQ(StatusOfRequest(update), ZOLT_E_FORMAT_INVALID);
  EXPECT_EQ(Count("U", U"missing(x)"), 1);
  AskUpdate(others.address, {"U"}, U"x = 10 / (id - 1)", {}, false);
  EXPECT_EQ(Count("U", U"missing(x) and id = 1"), 1);
}

TEST_P(ChangesTest, AreCancelledWhenAWaitingClientDisconnects) {
  Load("T", 10);
  Connection other = Ask(MakeHeader(action::update, "T"));
  other.Authenticate();  // now holds the table lock
  Connection connection = Ask(MakeHeader(action::deleteRows, "T"));
  connection.AnswerChallenge();
  connection.EndWriting();
  other.EndWriting();
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_CLIENT_IO);
  EXPECT_EQ(Count("T"), 10);
}

TEST_P(ChangesTest, AppendRows) {
  Load("T", 10);
  AskAddColumn(address, "T", U"half", U"half = x / 2");
  Append("T", 10, 1000, 7);
  Append("T", 1000, 200'000, 60'000);
  for (int id = 200'000; id < 200'010; ++id) Append("T", id, id + 1);
  EXPECT_EQ(Sorted("T", U"id"), Numbers(0, 200'010));
  EXPECT_EQ(Sum("T", U"half"), 5.0 * 200'009 * 100'005);

  // Some of the columns, in another order and unaligned.
  struct __attribute__((packed)) Row {
    char kind[3] = {'n', 'e', 'w'};
    double id = -1;
  } const row;
  TableAppend some(address, "T", {sizeof row, {U"id", U"kind"}, {3, 0}});
  some.Send(std::as_bytes(std::span(&row, 1)));
  EXPECT_EQ(Count("T", U"kind = 'new'"), 0);  // not committed yet
  some.Finish();
  EXPECT_EQ(Count("T", U"kind = 'new' and id = -1 and missing(x)"), 1);
  EXPECT_EQ(StatusOfRequest([&] {
              TableAppend(address, "T", {8, {U"id", U"kind"}, {0, 0}}).Finish();
            }),
            Status());
  EXPECT_EQ(StatusOfRequest([&] {
              TableAppend(address, "T", {8, {U"id", U"kind"}, {0, 6}});
            }),
            ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(StatusOfRequest([&] { TableAppend(address, "T", {8}); }), ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(StatusOfRequest([&] {
              TableAppend(address, "T", {Length(), {U"x"}, {0, 4}});
            }),
            ZOLT_E_INVALID_OPTION);
  TableAppend all(address, "T", {Length(), {}, {4}});  // without names, offsets have no meaning
  all.Send(Rows(300'000, 300'001));
  all.Finish();
  EXPECT_EQ(Count("T", U"id = 300000 and x = 3000000"), 1);
}

// Clients with another byte order specify it in the request.
TEST_P(ChangesTest, ConvertTheByteOrderOfClients) {
  Load("T", 3);
  const auto ask = [&](std::int32_t action) {
    QJPLIM_ACTION header = MakeHeader(action, "T");
    header.flags2 |= 0x100;
    Connection connection(address);
    zolt::Ask(connection, header, {"T", U"id = 2"});
    connection.Write(
        QJPLIM_APPEND_PARMS{.nameCount = 2, .namesLength = 7, .offsetCount = 2, .rowLength = 11});
    connection.WriteText(TextView(U"x\0kind\0", 7));
    connection.Write(std::array{3, 0});
    connection.Write(RepresentationDescriptor{.byteOrder = RepresentationDescriptor::kBigEndian});
    return connection;
  };
  const std::array<char, 11> row{'o', 'd', 'd', 0x40, 0x59};  // 100
  Connection updates = ask(action::update);
  updates.Write(row);
  updates.Expect();
  (void)updates.Read<std::int32_t>();
  EXPECT_EQ(updates.Read<std::int64_t>(), 1);
  updates.Expect();
  EXPECT_EQ(Count("T", U"id = 2 and x = 100 and kind = 'odd'"), 1);

  Connection appends = ask(action::appendTable);
  appends.Expect();
  for (int i = 0; i < 2; ++i) {
    appends.Write(1);
    appends.Write(row);
    appends.Expect();
  }
  appends.Write(0);
  appends.Expect();
  EXPECT_EQ(Count("T", U"x = 100 and kind = 'odd'"), 3);
}

TEST_P(ChangesTest, CommitPeriodicallyOnRequest) {
  Load("T", 10);
  {
    TableAppend often(address, "T", {Length()}, 100);
    for (int id = 10; id < 260; id += 50) often.Send(Rows(id, id + 50));
    EXPECT_EQ(Count("T"), 210);  // acknowledged rows are visible
  }                              // closed without an end, so the remaining rows are discarded
  {
    TableAppend soon(address, "T", {Length()}, -1);
    soon.Send(Rows(1000, 1001));
    Await([&] { return Count("T") == 211; });  // although the client sends nothing more
    soon.Send(Rows(1001, 1002));
    soon.Finish();
  }
  EXPECT_EQ(Count("T"), 212);
}

// All rows of a partition must be contiguous and sorted.
TEST_P(ChangesTest, FollowPartitionsAndTheirOrder) {
  Load("T", 300, Text(U"kind\0", 5), Text(U"-id\0", 4));
  Append("T", 300, 3000, 100);
  AskDeleteRows(address, {"T", U"id < 30"});
  EXPECT_EQ(AskUpdate(address, {"T", U"id >= 2990"}, U"id = id - 2980"), 10);
  const auto expected = [](int kind) {
    Values ids;
    for (int id = 2989; id >= 30; --id) {
      if (id % 3 == kind) ids.push_back(id);
    }
    for (int id = 2999; id >= 2990; --id) {
      if (id % 3 == kind) ids.push_back(id - 2980);
    }
    return ids;
  };
  EXPECT_EQ(Column("T", U"id", U"kind = 'a'"), expected(0));
  EXPECT_EQ(Column("T", U"id", U"kind = 'b'"), expected(1));
  EXPECT_EQ(Column("T", U"id", U"kind = 'c'"), expected(2));
  EXPECT_EQ(AskDeleteRows(address, {"T"}, DeleteMode::Restore).restored, 30);
  EXPECT_EQ(Count("T"), 3000);
}

TEST_P(ChangesTest, EnlargeColumnsForUpdatedTexts) {
  const std::map<Text, std::int32_t> longer{{U"kind", 9}};
  for (const bool isOrdered : {false, true}) {
    Load("T", 300, Text(U"x\0", isOrdered ? 2 : 0), Text(U"kind\0", isOrdered ? 5 : 0));
    AskAddColumn(address, "T", U"twice", U"twice = kind || kind");
    AskDeleteRows(address, {"T", U"id = 6"});
    EXPECT_EQ(AskUpdate(address, {"T", U"id = 500"}, U"kind = 'b longer'", longer), 0);
    const auto length = [&] { return AskColumnInfo(address, "T").at(1).record.length; };
    EXPECT_EQ(length(), 3);  // as before, because no row needs more
    EXPECT_EQ(AskUpdate(address, {"T", U"id < 9 and twice = 'aa'"}, U"kind = 'a longer'", longer), 2);
    EXPECT_EQ(length(), 9);
    EXPECT_THAT(Sorted("T", U"id", U"twice = 'a longera longer'"), ElementsAre(0, 3));
    EXPECT_EQ(AskDeleteRows(address, {"T"}, DeleteMode::Restore).restored, 1);
    EXPECT_EQ(Count("T", U"kind = 'a' and x = 10 * id"), 98);
    AskDrop(address, "T");
  }
  // As when rows are appended, the padding of one long text needs no memory in all others.
  Load("T", 130'000);
  EXPECT_EQ(AskUpdate(address, {"T", U"id = 9"}, U"kind = 'long'", {{U"kind", 1200}}), 1);
  EXPECT_GT(Count("_T_TABLEMEMORY", U"not missing(CompressedSize)"), 0);
  EXPECT_EQ(Count("T", U"kind = 'long'"), 1);
}

// Programs that use previous rows depend on it.
TEST_P(ChangesTest, KeepTheOrderOfEqualRows) {
  for (const bool compress : {false, true}) {
    Load("T", 30, Text(U"kind\0", 5), Text(U"x\0", 2), compress);
    AskUpdate(address, {"T"}, U"x = 0");
    AskDeleteRows(address, {"T", U"id = 6"});
    EXPECT_EQ(AskUpdate(address, {"T", U"id < 20"}, U"id = -id; if id = -9 then x = 1; else x = 0"), 19);
    EXPECT_THAT(Column("T", U"id", U"kind = 'a'"), ElementsAre(0, -3, -12, -15, -18, 21, 24, 27, -9));
    EXPECT_EQ(AskDeleteRows(address, {"T"}, DeleteMode::Restore).restored, 1);
    EXPECT_THAT(Column("T", U"id", U"kind = 'a'"), ElementsAre(0, -3, 6, -12, -15, -18, 21, 24, 27, -9));
    AskDrop(address, "T");
  }
}

TEST_P(ChangesTest, AppendTables) {
  const auto append = [&](const Text& where, std::vector<std::string> sources, std::int32_t options = 0) {
    return AskAppendTables(address, {"T", where}, sources, options);
  };
  Load("T", 100);
  Load("SAME", 1000);
  AddTable("OTHER", {{U"X", {1, 2, 3}}, {U"more", {4, 5, 6}}});
  AskDeleteRows(address, {"SAME", U"id >= 500"});
  AskAddColumn(address, "T", U"half", U"half = x / 2");
  EXPECT_EQ(append({}, {"SAME", "OTHER"}), 603);
  EXPECT_EQ(Count("T", U"missing(id) and kind = ' ' and half <= 1.5 and half > 0"), 3);
  EXPECT_EQ(append(U"half = 5", {"SAME"}), 604);
  EXPECT_EQ(append({}, {"T"}), 1208);
  EXPECT_EQ(append({}, {"T", "T"}), 3624);
  EXPECT_EQ(Sum("T", U"half"), 6 * (5.0 * (99 * 50 + 499 * 250) + 3 + 5));
  EXPECT_EQ(append(U"id < 3", {"SAME"}, append::replaceRows | append::dropSources), 6 * 10 + 3);
  EXPECT_EQ(StatusOfRequest([&] { Count("SAME"); }), ZOLT_E_TABLE_NOT_FOUND);
  AddTable("TEXTS", {{U"half", {1}}});
  EXPECT_EQ(StatusOfRequest([&] { append({}, {"TEXTS"}); }), ZOLT_E_WRITE_COMPUTED_COLUMN);
  EXPECT_EQ(StatusOfRequest([&] { append({}, {}); }), ZOLT_E_INVALID_OPTION);
}

TEST_P(ChangesTest, AppendTablesWithTheSamePartitioning) {
  Load("T", 300, Text(U"kind\0", 5), Text(U"id\0", 3));
  Load("MORE", 3000, Text(U"kind\0", 5));
  Load("PLAIN", 3);
  const auto append = [&](const std::string& source, std::int32_t options = 0) {
    return AskAppendTables(address, {"T", U"id > 299"}, std::array{source}, options);
  };
  EXPECT_EQ(append("MORE"), 3000);
  Values expected;
  for (int id = 0; id < 3000; id += 3) expected.push_back(id);
  EXPECT_EQ(Column("T", U"id", U"kind = 'a'"), expected);
  EXPECT_EQ(StatusOfRequest([&] { append("PLAIN"); }), ZOLT_E_PARTITIONS_DIFFER);
  EXPECT_EQ(append("PLAIN", append::dropPartitioning), 3000);
  EXPECT_THAT(AskTable(address, "T").partitionBy, IsEmpty());
}

// All rows are replaced, even if the request names a partition.
TEST_P(ChangesTest, ReplaceRowsOfAllPartitions) {
  Load("T", 300, Text(U"kind\0", 5));
  Load("MORE", 30, Text(U"kind\0", 5));
  QJPLIM_ACTION header = MakeHeader(action::settables, "T");
  header.subAction = append::replaceRows;
  header.flags2 = flag2::partitionKey | flag2::multiTable;
  Connection connection(address);
  connection.Write(header);
  connection.Write(std::int32_t{1});
  connection.Write('b');
  connection.Write(QJPLIM_MULTITABLE{.namesLength = 5});
  connection.Write(std::as_bytes(std::span("MORE")));
  connection.AnswerChallenge();
  EXPECT_EQ(connection.Read<std::uint32_t>(), ZOLT_E_TABLE_RIGHT_WANTED.Code());
  connection.AnswerChallenge();
  connection.Expect();
  connection.Expect();
  EXPECT_EQ(Count("T"), 330);
}

// If two tables move the rows of a third one at the same time, only one gets them.
TEST_P(ChangesTest, MoveRowsToOneTableOnly) {
  Load("ONE", 0);
  Load("OTHER", 0);
  for (int round = 1; round <= 10; ++round) {
    Load("SOURCE", 1000);
    std::vector<std::jthread> clients;
    for (const char* const target : {"ONE", "OTHER"}) {
      clients.emplace_back([this, target] {
        (void)StatusOfRequest([&] {
          AskAppendTables(address, {target}, std::array{std::string("SOURCE")}, append::dropSources);
        });
      });
    }
    clients.clear();
    EXPECT_EQ(Count("ONE") + Count("OTHER"), 1000 * round);
  }
}

// Rows that are added to a source table while it is read must not be dropped with it.
TEST_P(ChangesTest, KeepRowsAddedToSourcesDuringAMove) {
  Load("T", 0);
  std::atomic<int> expected = 0;
  for (int round = 0; round < 3; ++round) {
    Load("SOURCE", 20'000);
    expected += 20'000;
    std::atomic<int> added = 0;
    std::vector<std::jthread> clients;
    for (int client = 0; client < 3; ++client) {
      clients.emplace_back([&] {
        while (StatusOfRequest([&] { Append("SOURCE", 0, 1); }).Ok()) {
          ++added;
          ++expected;
        }
      });
    }
    Await([&] { return added > 3; });
    AskAppendTables(address, {"T", U"id >= 0"}, std::array{std::string("SOURCE")}, append::dropSources);
    clients.clear();
    EXPECT_EQ(Count("T"), expected);
  }
  Load("SOURCE", 10);
  AddTable("OTHER", {{U"id", {}, {"a text"}}});
  const std::array<std::string, 2> sources{"SOURCE", "OTHER"};
  EXPECT_NE(StatusOfRequest([&] { AskAppendTables(address, {"T"}, sources, append::dropSources); }),
            Status());
  EXPECT_EQ(Count("SOURCE"), 10);  // visible again
  EXPECT_EQ(Count("T"), expected);
}

// Each commit adds ten rows whose x adds up to 0, and each change updates or deletes all ten. Readers must
// never see some of them.
TEST_P(ChangesTest, ShowWholeCommitsOnly) {
  constexpr int kRounds = 12;
  Load("T", 0);
  AskAddColumn(address, "T", U"twice", U"twice = 2 * x");
  const auto tens = [&](int id) {
    RowWriter rows(layout);
    for (int i = 0; i < 10; ++i) rows.Add(id).Add("").Add(i % 2 ? i / 2 + 1 : -(i / 2 + 1));
    return rows.Take();
  };
  std::atomic<int> working = 6;
  std::vector<std::jthread> clients;
  for (int client = 0; client < 4; ++client) {
    clients.emplace_back([&, client] {
      for (int round = 0; round < kRounds; ++round) {
        TableAppend target(address, "T", {Length()});
        target.Send(tens(client * kRounds + round));
        target.Finish();
      }
      --working;
    });
  }
  clients.emplace_back([&] {
    for (int round = 0; round < kRounds; ++round) AskUpdate(address, {"T"}, U"x = -x");
    --working;
  });
  clients.emplace_back([&] {
    for (int id = 0; id < kRounds; ++id) {
      AskDeleteRows(address, {"T", U"id = " + FromAscii(std::to_string(id))});
    }
    AskDeleteRows(address, {"T"}, DeleteMode::Restore);
    --working;
  });
  while (working > 0) {
    const auto found = AskSummary(address, {"T"}, std::array{Text(U"x"), Text(U"twice")});
    EXPECT_EQ(std::fmod(found.at(0).n, 10), 0);
    EXPECT_EQ(found.at(1).n, found.at(0).n);
    if (found.at(0).n == 0) continue;
    EXPECT_EQ(found.at(0).sum, 0);
    EXPECT_EQ(found.at(1).sum, 0);
  }
  EXPECT_EQ(Count("T"), 4 * kRounds * 10);
  EXPECT_EQ(Count("T", U"x = 5 or x = -5"), 4 * kRounds * 2);
}

// Saved orders must not show purged rows.
TEST_P(ChangesTest, PurgeRowsFromSavedOrders) {
  Load("T", 100);
  const std::int32_t order = AskSortOrder(address, {"T"}, {{U"id"}});
  const auto count = [&](std::int32_t number) {
    return AskRows(address, {.rows = {"T"}, .columns = {U"id"}, .storedOrder = number}).Rows();
  };
  AskDeleteRows(address, {"T", U"id < 50"});
  AskDeleteRows(address, {"T", U"id > 1000"}, DeleteMode::Purge);  // selects no rows
  EXPECT_EQ(count(order), 100);                                    // unchanged
  AskDeleteRows(address, {"T"}, DeleteMode::Purge);
  EXPECT_EQ(StatusOfRequest([&] { (void)count(order); }), ZOLT_E_SORT_ORDER_NOT_FOUND);
  EXPECT_EQ(count(AskSortOrder(address, {"T"}, {{U"id"}})), 50);
}

}  // namespace
}  // namespace zolt
