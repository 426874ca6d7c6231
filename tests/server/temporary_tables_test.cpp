// Lifetime of the temporary tables that actions create for their clients.
#include "request/action_codes.h"
#include "request/temporary.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <thread>

#include "client/administration.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/flags.h"
#include "request/log_table.h"
#include "request/program_log.h"
#include "request/request_state.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/memory_peak.h"
#include "tests/server/server_fixture.h"
#include "tests/upload.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Follows temporary tables from their creation to the moment they are dropped, renamed or expire.
// RunAction and MakeOne play the part of an action inside the test's process: they add a table to
// the running server's list and send its name through a socket pair instead of the network. Other
// tests reach the same server as ordinary clients, by its address. The fixture's constructor
// starts the server, so tests don't call Start, and its layout has one numeric column of 8 bytes.
class TemporaryTablesTest : public ServerTest {
 protected:
  TemporaryTablesTest() {
    Start();
    layout.AddNumVar(U"x");
  }

  TableList& Tables() { return server->Instance().Data<LoadedTables>().list; }
  RowLayout layout;
};

// Both ends of a connection.
struct Ends {
  // Ends closes neither descriptor. Each is handed to a QJSocket or closed by hand.
  Ends() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, descriptors), 0); }
  int descriptors[2];
};

// Runs the action in a request of its own. `reader` receives the reply.
template <typename Reader>
void RunAction(InstanceState& instance, const RowLayout& layout, Status outcome, Reader reader) {
  const Ends ends;
  QJSocket client(ends.descriptors[0]);
  ClientLink link(std::make_shared<QJSocket>(ends.descriptors[1]), instance.end);
  RequestContext ccx(instance, link);
  TemporaryTable made;
  ASSERT_TRUE(AddTempTable(ccx, layout, made).Ok());
  SharedTable unseen;
  // Until the client has been told the name, the table is in the list but can't be opened by
  // anyone.
  EXPECT_EQ(TablesOf(ccx).list.Find(made.table->name, unseen), ZOLT_E_TABLE_IN_CHANGE);
  ASSERT_TRUE(made.table->file->AddBufToFile(RowWriter(layout).Add(7.0).Take()).Ok());
  // The reply is short enough for the socket's buffer, so it can be written before anybody reads
  // it and no second thread is needed.
  const Status status = SendTempTableResult(ccx, outcome, made);
  // Called while the request still exists, so `reader` sees the connection before it is torn down.
  reader(status, client);
}

TEST_F(TemporaryTablesTest, RemainOnceTheClientHasTheirName) {
  std::string name;
  RunAction(server->Instance(), layout, {}, [&](Status status, QJSocket& client) {
    EXPECT_TRUE(status.Ok());
    std::array<std::int32_t, 3> answer;  // status, number of tables, length of the name
    ASSERT_TRUE(client.ReadExactly(std::as_writable_bytes(std::span(answer))).status.Ok());
    EXPECT_THAT(answer, ElementsAre(0, 1, testing::Gt(20)));
    // The name comes without a terminator, so its length must be read first.
    name.resize(static_cast<std::size_t>(answer[2]));
    ASSERT_TRUE(client.ReadExactly(std::as_writable_bytes(std::span(name))).status.Ok());
  });
  EXPECT_EQ(AskTable(address, name).info.rows, 1);
  EXPECT_THAT(AskTables(address), IsEmpty());  // only clients that know its name see it
  EXPECT_EQ(AskServer(address).info.tableCount, 0);
}

TEST_F(TemporaryTablesTest, AreDroppedOnFailureOrDisconnection) {
  // With a failed outcome the function returns that same status and drops the table rather than
  // announcing it.
  RunAction(server->Instance(), layout, ZOLT_E_NO_MEMORY,
            [](Status status, QJSocket&) { EXPECT_EQ(status, ZOLT_E_NO_MEMORY); });
  EXPECT_THAT(Tables().All(), IsEmpty());

  const Ends ends;
  // Closing the client's end first makes the reply fail. Nobody would then know the table's name,
  // so it must not stay.
  close(ends.descriptors[0]);
  ClientLink link(std::make_shared<QJSocket>(ends.descriptors[1]), server->Instance().end);
  RequestContext ccx(server->Instance(), link);
  TemporaryTable made;
  ASSERT_TRUE(AddTempTable(ccx, layout, made).Ok());
  EXPECT_EQ(SendTempTableResult(ccx, {}, made), ZOLT_E_CLIENT_IO);
  EXPECT_THAT(Tables().All(), IsEmpty());
}

TEST_F(TemporaryTablesTest, ContainTheOutputOfPrograms) {
  const Ends ends;
  QJSocket client(ends.descriptors[0]);
  ClientLink link(std::make_shared<QJSocket>(ends.descriptors[1]), server->Instance().end);
  RequestContext ccx(server->Instance(), link);
  const auto journal = host->CreateJournal("program");
  journal->Message(StatusLevel::Note, U"x is never used");
  journal->Message(StatusLevel::Error, Text(2000, U'!'));

  CreateDebugTempTable(ccx);
  dumpLogToTempTable(ccx, *journal, 3);
  // Without the flag in the header the three calls do nothing that a client could notice, and they
  // succeed. The messages stay in the journal, which is why the second round can still write them.
  EXPECT_TRUE(FinishDebugTempTable(ccx).Ok());  // no client has requested it
  EXPECT_THAT(Tables().All(), IsEmpty());

  MutableStateOf(ccx).header.flags2 = flag2::debugTable;
  CreateDebugTempTable(ccx);
  dumpLogToTempTable(ccx, *journal, 3);
  EXPECT_FALSE(journal->HasMessages());
  EXPECT_TRUE(FinishDebugTempTable(ccx).Ok());
  ASSERT_EQ(Tables().All().size(), 1u);
  // The reference stays valid because the table remains in the server's list until the test ends.
  const TableFile& file = *Tables().All().front()->file;
  // One row for each message: the text of 2000 characters is cut to fit its row instead of
  // continuing in another.
  EXPECT_EQ(file.liveRows, 2);
  EXPECT_EQ(file.RowLength(), 1040u);
  const auto* const text = reinterpret_cast<const char*>(file.Blocks()[0].block->stored.data()) + 16;
  // The message has 15 characters, so the last two of these 17 show that the text is padded with
  // blanks, not zeros.
  EXPECT_EQ(std::string_view(text, 17), "x is never used  ");
}

std::string MakeOne(InstanceState& instance, const RowLayout& layout) {
  RunAction(instance, layout, {}, [](Status status, QJSocket&) { EXPECT_TRUE(status.Ok()); });
  // Takes the last table in the list for the new one, so nothing else may add tables at the same
  // time.
  return instance.Data<LoadedTables>().list.All().back()->name;
}

TEST_F(TemporaryTablesTest, BecomePermanentUnderANewName) {
  const std::string temporary = MakeOne(server->Instance(), layout);
  QJPLIM_ACTION header = MakeHeader(action::promote, temporary);
  const std::string_view name = "results";
  // The header carries both names in one field: the present name, one byte that separates them,
  // then the new name.
  std::copy(name.begin(), name.end(), header.tableName + temporary.size() + 1);
  // Captures the header by reference, so the later calls use whatever names it holds by then.
  const auto promote = [&] {
    Connection connection = Ask(header);
    connection.Authenticate();
    connection.Authenticate();  // to add tables
    connection.Expect();
  };
  promote();
  ASSERT_EQ(AskTables(address).size(), 1u);
  EXPECT_EQ(AskTable(address, "results").info.rows, 1);
  EXPECT_THROW(AskTable(address, temporary), RequestFailed);
  // The same request can't succeed twice, since its temporary name no longer exists.
  EXPECT_THROW(promote(), RequestFailed);
  const SharedTable table = Tables().All().front();
  // A permanent table needs keys that its owner can find again, so the key must be in the store
  // under the name that the table gives for it.
  EXPECT_EQ(getKeyFromStore(table->Right(0).name), table->Right(0).key);

  const std::string other = MakeOne(server->Instance(), layout);
  header = MakeHeader(action::promote, other);
  std::copy(name.begin(), name.end(), header.tableName + other.size() + 1);
  try {
    promote();
    ADD_FAILURE() << "Two tables have one name.";
  } catch (const RequestFailed& failed) {
    EXPECT_EQ(failed.reply.status, ZOLT_E_TABLE_NAME_IN_USE);
  }
  // A refused promotion leaves the temporary table and its row as they were.
  EXPECT_EQ(AskTable(address, other).info.rows, 1);
}

// The name was free when each request checked it.
TEST_F(TemporaryTablesTest, AreNotRenamedToANameTakenMeanwhile) {
  const std::string slow = MakeOne(server->Instance(), layout), fast = MakeOne(server->Instance(), layout);
  QJPLIM_ACTION header = MakeHeader(action::promote, slow);
  const std::string_view name = "results";
  std::copy(name.begin(), name.end(), header.tableName + slow.size() + 1);
  Connection connection = Ask(header);
  connection.Authenticate();
  // The rename below must fall between the server's first check of the name and the promotion
  // itself. Without this wait it might come before that check, and the later one wouldn't be
  // tested.
  Await([&] { return connection.HasAnswer(); });  // the server has asked for the right to add tables
  AskRename(address, fast, name);
  connection.Authenticate();
  const StatusReply reply = connection.ReadStatus();
  EXPECT_EQ(reply.status, ZOLT_E_TABLE_NAME_IN_USE);
  // The message shows the name in capitals, as the server stores it, not as the client wrote it.
  EXPECT_THAT(ToUtf8(reply.message), testing::HasSubstr("\"RESULTS\""));
  EXPECT_EQ(AskTable(address, slow).info.rows, 1);
}

TEST_F(TemporaryTablesTest, AreAllDroppedByAPurge) {
  MakeOne(server->Instance(), layout);
  MakeOne(server->Instance(), layout);
  Connection connection = Ask(MakeHeader(action::purgeTemptables));
  connection.Authenticate();
  connection.Expect();
  // The reply tells how many tables were dropped.
  EXPECT_EQ(connection.Read<std::int64_t>(), 2);
  EXPECT_THAT(Tables().All(), IsEmpty());
}

TEST_F(TemporaryTablesTest, AreDroppedWhenTheyExpire) {
  const std::string name = MakeOne(server->Instance(), layout);
  const auto setLifetime = [&](double value) {
    QJPLIM_ACTION header = MakeHeader(action::setTableLifetime, name);
    header.value1 = value;
    Connection connection = Ask(header);
    connection.Authenticate();
    connection.Expect();
  };
  // Refers to an object that belongs to the table, so it must not be used once housekeeping has
  // dropped the table.
  TableIdentity& identity = *Tables().All().front()->identity;
  setLifetime(0.5);
  EXPECT_EQ(identity.lifetime, 0);  // unlimited
  setLifetime(3600);
  // A positive lifetime is stored as the time at which it ends, and that moment itself still
  // belongs to it.
  const double end = identity.lifetime;
  EXPECT_FALSE(identity.IsOver(end));
  EXPECT_TRUE(identity.IsOver(end + 1));
  // A negative value limits idle time instead: the table expires 600 seconds after its last use,
  // so each use postpones the end.
  setLifetime(-600);
  EXPECT_FALSE(identity.IsOver(identity.lastUsed + 599));
  EXPECT_TRUE(identity.IsOver(identity.lastUsed + 601));

  server->Instance().Housekeep();
  EXPECT_EQ(Tables().All().size(), 1u);
  // Moves the last use back instead of waiting ten minutes: 601 seconds exceed the limit of 600.
  identity.lastUsed = identity.lastUsed - 601;
  server->Instance().Housekeep();
  EXPECT_THAT(Tables().All(), IsEmpty());
}

// The command that created them was killed and can't drop them.
TEST_F(TemporaryTablesTest, OfTheCommandLineExpireWhenIdle) {
  Upload(address, "T", TestRows({{U"x", {1, 2}}}));
  const std::string made = AskScoredTable(address, {.rows = {"T"}, .program = U"y = 2 * x"});
  SharedTable table;
  ASSERT_TRUE(Tables().Find(made, table).Ok());
  EXPECT_FALSE(table->identity->IsOver(table->identity->lastUsed + 599));
  EXPECT_TRUE(table->identity->IsOver(table->identity->lastUsed + 601));
  AskRename(address, made, "KEPT");
  // Renaming makes the table permanent and removes the idle limit of 600 seconds that applied a
  // moment ago.
  EXPECT_FALSE(table->identity->IsOver(table->identity->lastUsed + 601));
}

TEST_F(TemporaryTablesTest, AreDroppedOnce) {
  constexpr int kClients = 8;
  // Repeated because the clients may happen to run one after another in a single round.
  for (int time = 0; time < 20; ++time) {
    Upload(address, "T", TestRows({{U"x", {1}}}));
    std::atomic<int> dropped = 0;
    std::vector<std::jthread> clients;
    while (clients.size() < kClients) {
      clients.emplace_back([&] {
        const Status status = StatusOfRequest([&] { AskDrop(address, "T"); });
        // A client that comes too late must get the ordinary answer for an unknown table, not some
        // other error.
        EXPECT_THAT(status, testing::AnyOf(Status(), ZOLT_E_TABLE_NOT_FOUND));
        dropped += status.Ok();
      });
    }
    clients.clear();
    EXPECT_EQ(dropped, 1);
  }
}

TEST_F(TemporaryTablesTest, FreeTheirMemoryWhenDropped) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "Sanitizers don't release freed memory.";
#endif
  constexpr int kGroups = 500'000;
  RowWriter rows(layout);
  // All values differ, so the summary has as many groups as the table has rows.
  for (int i = 0; i < kGroups; ++i) rows.Add(i);
  TableUpload upload(address, "numbers", *layout.Columns(), {.recordLength = 8});
  upload.Send(rows.Take());
  upload.Finish();
  const std::vector<Text> columns{U"x"};
  const auto summarize = [&] {
    return AskSummaryTable(address, {.table = "numbers", .by = {.columns = columns}}, columns,
                           SummaryRows::OfGroups);
  };
  const auto drop = [&](const std::string& table) {
    AskDrop(address, table);
    for (int i = 0; i < 2; ++i) server->Instance().Housekeep();
  };
  const auto memory = [] { return ReadProcessStatus(getpid(), "VmRSS:"); };
  // Runs once before measuring, so that caches filled by the first request don't count as memory
  // that the table failed to free.
  drop(summarize());
  // Requests leave some caches behind, and threads may still be freeing the memory of the request before.
  Await([&] {
    const std::int64_t before = memory();
    const std::string made = summarize();
    const std::int64_t taken = memory() - before;
    drop(made);
    // The first condition makes sure that the table was large enough to measure: 56,000,000 bytes
    // are 54,687 of the kilobytes that VmRSS counts. The second allows less than a tenth of the
    // growth to remain. A round disturbed by other threads is simply repeated.
    return taken > kGroups * 14 * 8 / 1024 && (memory() - before) * 10 < taken;
  });
}

TEST_F(TemporaryTablesTest, DescribeTheServer) {
  EXPECT_EQ(AskTable(address, "_T_ZOLTMEMORY").info.rows, 1);
  EXPECT_EQ(AskTable(address, "_T_ZOLTMEMORY").info.columns, 5);
  EXPECT_EQ(AskTable(address, "_T_TABLEMEMORY").info.rows, 0);
  TableUpload(address, "sales", *layout.Columns(), {.recordLength = 8}).Finish();
  // One row for each loaded table, even an empty one. The tables that describe the server aren't
  // counted, or the number above wouldn't have been 0.
  EXPECT_EQ(AskTable(address, "_T_TABLEMEMORY").info.rows, 1);
  EXPECT_EQ(AskTable(address, "_T_TABLEMEMORY").info.columns, 11);
}

}  // namespace
}  // namespace zolt
