// Access of requests to tables, and actions that don't read rows.
#include <gtest/gtest.h>

#include "actions/tables/wire.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

// The tests send requests step by step over a connection and check the status that comes back. The
// fixture starts a server with two tables, "one" and "two", and looks into the server's table list
// directly to see what a request has left behind. A request begins with its header; once the
// client has answered the challenge, the records of its action follow, and the status comes last.
// Requests give table names in lower case, while the list and the messages have them in upper
// case.
constexpr std::int32_t kAccessTest = 41;  // only checks access

class AccessTest : public ServerTest {
 protected:
  AccessTest() {
    Start();
    layout.AddNumVar(U"x");
    for (const char* name : {"one", "two"}) {
      // Finishing without having written a row leaves the tables empty. The 8 bytes are one
      // numeric value, the column x.
      TableUpload(address, name, *layout.Columns(), {.recordLength = 8}).Finish();
    }
  }

  // The status is dropped on purpose: if the list has no such table, the pointer stays null, and
  // tests compare it with nullptr.
  SharedTable Find(std::string_view name) {
    SharedTable table;
    (void)server->Instance().Data<LoadedTables>().list.Find(name, table);
    return table;
  }

  // Sends a request for the table "one" and others, whose names are each terminated by a NUL.
  Connection AskWith(std::string_view others) {
    QJPLIM_ACTION header = MakeHeader(kAccessTest, "one");
    header.subAction = 1;
    header.flags2 |= flag2::multiTable;
    Connection connection = Ask(header);
    QJPLIM_MULTITABLE tables{};
    // The length includes the NUL of each name, 10 for "two" and "three". Callers must pass it
    // explicitly, since a view made from the bare literal would end at the first NUL.
    tables.namesLength = static_cast<std::int32_t>(others.size());
    connection.Write(tables);
    connection.Write(std::as_bytes(std::span(others)));
    // This settles the right to "one" only. What the server wants for the other tables is left to
    // the caller to read and answer.
    connection.AnswerChallenge();
    return connection;
  }

  RowLayout layout;
};

TEST_F(AccessTest, RequiresTheKeyOfEveryTable) {
  {
    Connection connection = AskWith({"two\0", 4});
    EXPECT_EQ(connection.Read<std::uint32_t>(), ZOLT_E_TABLE_RIGHT_WANTED.Code());
    connection.Authenticate();
    connection.Expect();
  }
  {
    Connection connection = AskWith({"two\0", 4});
    connection.Read<std::uint32_t>();
    // The key is valid, but for the other table, so it must not open "two".
    connection.AnswerChallenge(Find("ONE")->Right(0).key);
    const StatusReply reply = connection.ReadStatus();
    EXPECT_EQ(reply.status, ZOLT_E_NOT_AUTHORIZED);
    EXPECT_NE(reply.message.find(U"TWO"), Text::npos)
        << "The message must name the table without permission.";
  }
  Connection connection = AskWith({"two\0three\0", 10});
  connection.Read<std::uint32_t>();
  connection.AnswerChallenge();
  // For the missing table, too, the server first says that a right is wanted; the status then
  // follows without another answer from the client.
  EXPECT_EQ(connection.Read<std::uint32_t>(), ZOLT_E_TABLE_RIGHT_WANTED.Code());
  const StatusReply reply = connection.ReadStatus();
  EXPECT_EQ(reply.status, ZOLT_E_TABLE_NOT_FOUND);
  EXPECT_NE(reply.message.find(U"THREE"), Text::npos);
}

// Some actions can only return tables by group.
TEST_F(AccessTest, LimitsRequestsThatMustReturnATable) {
  for (const std::int32_t action :
       {action::tableInfo, action::summary, action::percentiles, action::decisionTree, action::assess}) {
    QJPLIM_ACTION header = MakeHeader(action, "one");
    // None of these headers names a group, so the wish for a table must be refused.
    header.flags2 |= flag2::resultAsTable;
    Connection connection = Ask(header);
    action == action::tableInfo ? connection.AnswerChallenge(ProtectionEntry::kNoKey)
                                : connection.AnswerChallenge();
    EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_NO_RESULT_TO_TABLE) << action;
  }
}

QJPLIM_CREATECOLUMN Column(TextView name, std::int32_t type, std::int32_t length = 0) {
  QJPLIM_CREATECOLUMN column{};
  // Nothing checks the length here, so the name must fit into the field. The rest of it is zero
  // from the initialization.
  std::copy(name.begin(), name.end(), column.name);
  column.type = type;
  column.length = length;
  return column;
}

// How a test creates its table.
struct Creation {
  // Both lists hold names that each end with a NUL, and the NUL counts in the length that is sent.
  Text partitionBy{};
  Text orderBy{};
  std::int32_t options = 0;
  std::int32_t kindLength = 3;
  bool refusesKeys = false;
};

// The header must have been sent already. The order of writes is fixed: the record announces the
// lengths of the two lists and the number of columns that follow it.
Status Create(Connection connection, const Creation& table) {
  const QJPLIM_CREATECOLUMN columns[] = {Column(U"id", 1), Column(U"kind", 2, table.kindLength)};
  connection.Authenticate();
  QJPLIM_CREATETABLE record{};
  record.options = table.options;
  record.columnCount = 2;
  record.partitionByLength = static_cast<std::int32_t>(table.partitionBy.size());
  record.orderByLength = static_cast<std::int32_t>(table.orderBy.size());
  connection.Write(record);
  connection.WriteText(table.partitionBy);
  connection.WriteText(table.orderBy);
  connection.Write(columns);
  if (table.refusesKeys) {
    // The server hands over three rights, each as the length of its name, the name and a key. All
    // must be read before the client can answer that it refuses them.
    for (int right = 0; right < 3; ++right) {
      EXPECT_FALSE(connection.Read<Text>(connection.Read<std::int32_t>()).empty());
      connection.Read<std::uint64_t>();
    }
    connection.Write(std::int32_t{1});
  }
  return connection.ReadStatus().status;
}

TEST_F(AccessTest, CreatesEmptyTables) {
  EXPECT_TRUE(Create(Ask(MakeHeader(action::createTable, "new")),
                     {.partitionBy = {U"KIND\0", 5}, .orderBy = {U"id\0", 3}})
                  .Ok());
  const SharedTable table = Find("NEW");
  ASSERT_NE(table, nullptr);
  // The number takes bytes 0 to 7 and the text of 3 bytes starts at 8; the resulting 11 bytes are
  // padded to 16.
  EXPECT_EQ(table->file->RowLength(), 16u);
  EXPECT_EQ((*table->columns)[1].offset, 8);
  EXPECT_EQ((*table->columns)[1].formatWidth, 3);
  EXPECT_NE(table->partitions, nullptr);
  EXPECT_EQ(AskTable(address, "new").orderBy, Text(U"+id\0", 4));
  EXPECT_EQ(getKeyFromStore(table->Right(1).name), table->Right(1).key);

  // All attempts that must fail use the name "other", so the last line of the test can show that
  // none of them left a table.
  EXPECT_EQ(Create(Ask(MakeHeader(action::createTable, "other")), {.partitionBy = {U"size\0", 5}}),
            ZOLT_E_TABLE_VAR_NOT_FOUND);
  EXPECT_EQ(Create(Ask(MakeHeader(action::createTable, "other")), {.orderBy = {U"id\0", 3}, .options = 1}),
            ZOLT_E_COMPRESS_ORDERED);
  // Added to the 8 bytes of the first column, the largest length would overflow a row length of 32
  // bits.
  for (const std::int32_t length : {-1, 0, 0x7FFFFFFF}) {
    EXPECT_EQ(Create(Ask(MakeHeader(action::createTable, "other")), {.kindLength = length}),
              ZOLT_E_INVALID_OPTION);
  }
  QJPLIM_ACTION header = MakeHeader(action::createTable, "other");
  header.flags2 |= flag2::handOverKeys;
  EXPECT_EQ(Create(Ask(header), {.refusesKeys = true}), ZOLT_E_CLIENT_IO);
  // The status is read without any answer to a challenge, so a name in use must be reported before
  // one is sent.
  EXPECT_EQ(Ask(MakeHeader(action::createTable, "new")).ReadStatus().status, ZOLT_E_TABLE_NAME_IN_USE);
  EXPECT_EQ(Find("OTHER"), nullptr);
}

TEST_F(AccessTest, CreatesOneOfTwoTablesWithOneName) {
  const QJPLIM_ACTION header = MakeHeader(action::createTable, "new");
  Connection late = Ask(header);
  // Waiting for the challenge makes sure that the first check of the name is over before the other
  // request takes it. The server must therefore check again after the answer.
  Await([&] { return late.HasAnswer(); });  // the name is free
  EXPECT_TRUE(Create(Ask(header), {}).Ok());
  late.AnswerChallenge();
  EXPECT_EQ(late.ReadStatus().status, ZOLT_E_TABLE_NAME_IN_USE);
}

TEST_F(AccessTest, RemovesTablesButNoStoredColumns) {
  const auto remove = [&](std::int32_t what, TextView column) {
    QJPLIM_ACTION header = MakeHeader(action::removeTable, "one");
    header.subAction = what;
    std::copy(column.begin(), column.end(), header.firstColumn);
    Connection connection = Ask(header);
    if (what != 5) connection.Authenticate();  // without an action to revert no right is needed
    return connection.ReadStatus().status;
  };
  // The column x was uploaded, not computed, so it can't be removed, whereas y doesn't exist at
  // all.
  EXPECT_EQ(remove(26, U"x"), ZOLT_E_VAR_NOT_COMPUTED);
  EXPECT_EQ(remove(26, U"y"), ZOLT_E_TABLE_VAR_NOT_FOUND);
  EXPECT_TRUE(remove(5, {}).Ok());
  EXPECT_NE(Find("ONE"), nullptr);
  // This must come last, because the calls before it need the table.
  EXPECT_TRUE(remove(2, {}).Ok());
  EXPECT_EQ(Find("ONE"), nullptr);
}

}  // namespace
}  // namespace zolt
