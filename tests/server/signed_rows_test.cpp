// Signed requests for rows: sort orders, columns and programs reveal no more than the grants allow.
#include <gmock/gmock.h>

#include <map>

#include "actions/rows/wire.h"
#include "actions/stats/wire.h"
#include "client/rows.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/signature.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/failure.h"
#include "tests/fetched_records.h"
#include "tests/record_stream.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class SignedRows : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;

  SignedRows() {
    Start({.threads = 2, .signingKey = kSigningKey, .memoryPercent = 100}, GetParam() - 1);
    RowLayout layout;
    for (const TextView name : {U"id", U"age", U"salary"}) layout.AddNumVar(name);
    TableUpload upload(address, "STAFF", *layout.Columns(), {.recordLength = 24});
    for (int id = 0; id < 6; ++id) {
      upload.Send(RowWriter(layout).Add(id).Add(20 + id).Add(1000 - 100 * (id * 5 % 7)).Take());
    }
    upload.Finish();
  }

  struct Right {
    Text filter{};
    Text columns{};  // each terminated by a NUL
  };

  // `own` is the program of a computed column z.
  Connection Ask(std::int32_t action, const Right* right, std::uint32_t flags = flag::readByGeneral,
                 TextView own = {}) {
    const QJPLIM_MULTITABLE tables{};  // no further ones
    QJPLIM_ACTION header = MakeHeader(action, "STAFF");
    header.flags = flags;
    header.flags2 |= flag2::clearRows;
    if (action == action::streamScore) header.flags2 |= flag2::multiTable;
    if (right) header.flags |= flag::isSigned;
    if (!own.empty()) header.flags |= flag::computedColumns;
    Connection connection(address);
    connection.Write(header);
    if (right) {
      const std::string token =
          MakeToken(kSigningKey, {.action = action, .rowFilter = right->filter, .columns = right->columns});
      connection.Write(static_cast<std::int32_t>(token.size()));
      connection.Write(std::as_bytes(std::span(token)));
    }
    if (!own.empty()) {
      connection.Write(QJPLIM_COMPUTEDCOL_PARMS{{U'z'}, static_cast<std::int32_t>(own.size()), {}});
      connection.WriteText(own);
    }
    if (action == action::streamScore) connection.Write(tables);
    connection.Authenticate();
    return connection;
  }

  std::int32_t Sort(TextView column, const Right* right, TextView own = {}) {
    Connection connection = Ask(action::addSortOrder, right, flag::readByGeneral, own);
    QJPLIM_SORT_PARMS parameters{};
    parameters.nameCount = 1;
    parameters.nameChars = static_cast<std::int32_t>(column.size()) + 1;
    connection.Write(parameters);
    connection.WriteText(Text(column) + U'\0');
    connection.Write(std::int8_t{0});
    while (connection.Read<std::int32_t>() != 100) continue;
    connection.Expect();
    return connection.Read<std::int32_t>();
  }

  // Returns the first column of the rows, or none if the request fails with `expected`.
  std::vector<double> Fetch(std::int32_t order, const Right* right, Status expected = {}) {
    Connection connection = Ask(action::fetchRows, right);
    QJPLIM_FETCH_PARMS parameters{};
    parameters.to = 100;
    parameters.flags = parameters.kStoredOrder;
    connection.Write(parameters);
    connection.Write(order);
    if (expected.Failed()) {
      EXPECT_EQ(connection.ReadStatus().status, expected);
      return {};
    }
    const FetchedRecords fetched = ReadRecords(connection);
    described = fetched.names;
    EXPECT_GE(fetched.answer.mostRows, std::ssize(fetched.records));
    std::vector<double> values;
    for (const std::vector<double>& record : fetched.records) values.push_back(record.front());
    return values;
  }
  Text described;  // the columns that the server has described

  StatusReply Score(TextView program, TextView columns, const Right& right) {
    Connection connection = Ask(action::score, &right);
    QJPLIM_SCORE_PARMS parameters{};
    parameters.programChars = static_cast<std::int32_t>(program.size());
    parameters.columnChars = static_cast<std::int32_t>(columns.size());
    connection.Write(parameters);
    connection.WriteText(program);
    connection.WriteText(columns);
    StatusReply reply = connection.ReadStatus();
    if (reply.status.Ok()) {
      (void)connection.Read<std::int32_t>();
      scored = connection.Read<ScoreHeader>().rowCount;
    }
    return reply;
  }
  int scored = 0;
};

TEST_P(SignedRows, UseSortOrdersWithTheSameRights) {
  const Right young{U"age < 23"}, old{U"age > 22"}, names{{}, Text(U"id\0age\0", 7)};
  const std::int32_t all = Sort(U"salary", nullptr), some = Sort(U"salary", &young);
  EXPECT_NE(all, some);
  EXPECT_EQ(Sort(U"salary", &young), some);
  EXPECT_THAT(Fetch(all, nullptr), ElementsAre(4, 1, 5, 2, 3, 0));
  EXPECT_THAT(Fetch(some, &young), ElementsAre(1, 2, 0));
  // A client that sees all rows may use any sort order, which contains no more than its own rows.
  EXPECT_THAT(Fetch(some, nullptr), ElementsAre(1, 2, 0));
  EXPECT_THAT(Fetch(all, &young, ZOLT_E_SORT_ORDER_NOT_FOUND), IsEmpty());
  EXPECT_THAT(Fetch(some, &old, ZOLT_E_SORT_ORDER_NOT_FOUND), IsEmpty());
  EXPECT_THAT(Fetch(all, &names, ZOLT_E_SORT_ORDER_NOT_FOUND), IsEmpty());  // it would reveal who earns more
  const Right both{U"age < 23", Text(U"id\0age\0", 7)};
  EXPECT_THAT(Fetch(some, &both, ZOLT_E_SORT_ORDER_NOT_FOUND), IsEmpty());
  EXPECT_THAT(Fetch(Sort(U"age", &both), &both), ElementsAre(0, 1, 2));
}

// A client that may see more than the one that created a sort order still sees all its columns.
TEST_P(SignedRows, HideNoColumnsFromOwners) {
  const Right right{U"age < 23", Text(U"id\0age\0", 7)};
  const std::int32_t order = Sort(U"z", &right, U"z = 0 - age");
  EXPECT_THAT(Fetch(order, &right), ElementsAre(2, 1, 0));
  EXPECT_EQ(described, Text(U"id\0age\0z\0", 9));
  EXPECT_THAT(Fetch(order, nullptr), ElementsAre(2, 1, 0));
  EXPECT_EQ(described, Text(U"id\0age\0salary\0", 14));
}

TEST_P(SignedRows, LimitPrograms) {
  const Right right{U"age < 23", Text(U"id\0age\0", 7)};
  EXPECT_TRUE(Score(U"z = age;", {U"id\0", 3}, right).status.Ok());
  EXPECT_EQ(scored, 3);
  EXPECT_EQ(Score(U"z = salary;", {}, right).status, ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_EQ(Score(U"z = 1;", {U"salary\0", 7}, right).status, ZOLT_E_VAR_NOT_GRANTED);
}

// If they were recomputed, changes of visible columns would reveal values of hidden ones.
TEST_P(SignedRows, DontRecomputeStoredColumns) {
  AskAddColumn(address, "STAFF", U"rich", U"rich = salary > 100 * age");
  const Right right{{}, Text(U"id\0age\0rich\0", 12)};
  for (const Right* const given : {static_cast<const Right*>(nullptr), &right}) {
    RecordStream stream(Ask(action::streamScore, given), {U"id"}, {U"z"}, U"z = rich; age = 1;");
    stream.Send(1, {2});
    EXPECT_THAT(stream.Read(1), ElementsAre(0));
    stream.Send(2, {2});
    EXPECT_THAT(stream.Read(2), ElementsAre(given ? 0 : 1));
    stream.Finish();
  }
}

TEST_P(SignedRows, LimitRecordStreams) {
  const Right young{U"age < 23"};
  RecordStream stream(Ask(action::streamScore, &young), {U"id"}, {U"z"}, U"z = salary;");
  for (const auto& [id, salary] : std::map<double, double>{{2, 700}, {3, 0}, {9, 0}}) {  // 0: a new row
    stream.Send(1, {id});
    EXPECT_THAT(stream.Read(1), ElementsAre(salary));
  }
  stream.Finish();
}

// A client that may only describe columns sees no rows, whatever else its grant allows.
TEST_P(SignedRows, AreHiddenFromDescribeRequests) {
  const Right right{{}, Text(U"id\0", 3)};
  Connection connection = Ask(action::fetchRowsOBY, &right);
  QJPLIM_FETCH_PARMS parameters{};
  parameters.from = 1;
  parameters.nameCount = 1;
  parameters.nameChars = 3;
  connection.Write(parameters);
  connection.WriteText(right.columns);
  const FetchedRecords fetched = ReadRecords(connection);
  EXPECT_EQ(fetched.names, right.columns);
  EXPECT_THAT(fetched.records, IsEmpty());
  EXPECT_EQ(fetched.answer.mostRows, 0);
}

// Even a grant to append rows allows describing columns: no program or clause of such a request may run.
TEST_P(SignedRows, RunNoProgramsInDescribeRequests) {
  const std::string token = MakeToken(kSigningKey, {.action = action::appendTable, .tableName = "STAFF"});
  const auto look = [&](std::uint32_t flags, std::uint32_t flags2, TextView where, TextView program) {
    QJPLIM_ACTION header = MakeHeader(action::fetchRowsOBY, "STAFF");
    header.flags |= flag::isSigned | flags;
    header.flags2 |= flags2;
    header.whereLength = static_cast<std::int32_t>(where.size());
    Connection connection(address);
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.WriteText(where);
    if (flags & flag::orderBy) connection.Write(std::array<std::int32_t, 2>{});
    if (!program.empty()) {
      connection.Write(QJPLIM_COMPUTEDCOL_PARMS{{U'z'}, static_cast<std::int32_t>(program.size()), {}});
      connection.WriteText(program);
    }
    return StatusOfRequest([&] { connection.Authenticate(); });
  };
  EXPECT_EQ(look(0, 0, {}, {}), Status());
  EXPECT_EQ(look(0, 0, U"salary > 500", {}), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(look(flag::orderBy, 0, {}, {}), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(look(flag::computedColumns, 0, {}, U"z = salary; put salary;"), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(look(0, flag2::debugTable, {}, {}), ZOLT_E_AUTH_FAILED);
}

// Formats that a client sends don't change the meaning of names in a row filter.
TEST_P(SignedRows, AreFilteredByFormatsOfTheTable) {
  const auto count = [&](TextView filter) {
    const std::string_view xml =
        "<formats><format name=\"SECRET\" type=\"number\"><range from=\"0\" "
        "label=\"ok\"/></format></formats>";
    const Text catalog(xml.begin(), xml.end());
    const std::string token = MakeToken(kSigningKey, {.action = action::numRows, .rowFilter = filter});
    QJPLIM_ACTION header = MakeHeader(action::numRows, "STAFF");
    header.flags |= flag::isSigned;
    header.formatCatalogLength = static_cast<std::int32_t>(catalog.size());
    Connection connection(address);
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.WriteText(catalog);
    return StatusOfRequest([&] { connection.Authenticate(); });
  };
  EXPECT_EQ(count(U"put(age, 2.) = '20'"), Status());
  EXPECT_EQ(count(U"put(age, secret2.) = 'ok'"), ZOLT_E_WHERE_INVALID);
}

// The refusal doesn't tell which columns exist.
TEST_P(SignedRows, AreNotChosenByHiddenColumnsInGroupings) {
  const Right right{{}, Text(U"id\0age\0", 7)};
  for (const auto& [where, status] : {std::pair(TextView(U"age > 20"), Status()),
                                      {U"salary > 500", ZOLT_E_WHERE_NOT_BOUND},
                                      {U"bonus > 500", ZOLT_E_WHERE_NOT_BOUND}}) {
    QJPLIM_MDSUMMARY_PARMS parameters{};
    parameters.setCount = 1;
    QJPLIM_GROUPBY_SET set{};
    set.whereChars = static_cast<std::int32_t>(where.size());
    Connection connection = Ask(action::mdSummary, &right);
    connection.Write(parameters);
    connection.Write(set);
    connection.WriteText(where);
    EXPECT_EQ(connection.ReadStatus().status, status);
  }
}

// A grant may name columns that the table doesn't have.
TEST_P(SignedRows, CanHaveNoColumns) {
  const Right nothing{{}, Text(U"bonus\0", 6)};
  QJPLIM_FETCH_PARMS parameters{};
  parameters.to = 100;
  Connection readByGeneral = Ask(action::fetchRows, &nothing);
  readByGeneral.Write(parameters);
  EXPECT_THAT(ReadRecords(readByGeneral).records, IsEmpty());
  EXPECT_THROW(readByGeneral.Read<char>(), ConnectionLost);

  if (GetParam() > 1)
    GTEST_SKIP() << "Clients that read rows directly would have to connect to each process of a grid.";
  Connection connection = Ask(action::fetchRows, &nothing, 0);
  connection.Write(parameters);
  EXPECT_EQ(connection.Read<std::int64_t>(), 0);  // neither rows nor an error
  connection.Expect();
}

INSTANTIATE_TEST_SUITE_P(Processes, SignedRows, testing::Values(1, 4));

}  // namespace
}  // namespace zolt
