// Many concurrent clients, and the queue in which they wait.
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <list>
#include <thread>

#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/low_limit.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

class ConcurrentClientsTest : public ServerTest {
 protected:
  // One thread, to leave processors to other tests.
  static inline const ServerOptions kOneAtATime{.maxConcurrent = 1, .threads = 1};

  // Reads the server's published figures like external tools.
  RuntimeStatusBlock Figures() const {
    const std::string end = "_" + std::to_string(getpid());
    for (const auto& file : std::filesystem::directory_iterator("/dev/shm")) {
      const std::string name = file.path().filename();
      if (!name.starts_with("runtime_") || !name.ends_with(end)) continue;
      RuntimeStatusBlock block{};
      std::ifstream(file.path()).read(reinterpret_cast<char*>(&block), sizeof block);
      return block;
    }
    ADD_FAILURE() << "The server has no status block.";
    return {};
  }

  void AwaitFigures(std::int32_t running, std::int32_t pending) const {
    Await([&] {
      const RuntimeStatusBlock block = Figures();
      return HasFailure() || (block.running == running && block.pending == pending);
    });
  }

  // Sends a request without the end of its body.
  Connection AskSilently() {
    QJPLIM_ACTION header = MakeHeader(action::serverVersion);
    header.whereLength = 1;
    return Ask(header);
  }

  void Load(const std::string& name) {
    RowLayout layout;
    layout.AddNumVar(U"x");
    TableUpload upload(address, name, *layout.Columns(), {.recordLength = 8});
    upload.Send(std::vector<std::byte>(8'000'000));
    upload.Finish();
  }

  // Sends a request that runs until its client disconnects. Everything it needs has been received before it
  // is started.
  Connection StartLongRequest(const std::string& tableName) {
    SharedTable table;
    EXPECT_TRUE(server->Instance().Data<LoadedTables>().list.Find(tableName, table).Ok());
    QJPLIM_ACTION header = MakeHeader(action::numRows, tableName);
    header.flags |= flag::computedColumns;
    header.whereLength = 5;
    QJPLIM_COMPUTEDCOL_PARMS column{};
    column.name[0] = U'y';
    const TextView program = U"y = x; do i = 1 to 200000; y = y + i; end;";
    column.expressionLength = static_cast<std::int32_t>(program.size());
    Connection connection = Ask(header);
    connection.WriteText(U"y > 1");
    connection.Write(column);
    connection.WriteText(program);
    connection.Write(table->Right(0).key);
    return connection;
  }

  // Waits until the server has ended the request. Closing a connection with unread replies would only send a
  // reset, which isn't repeated if it is lost; then the server would notice after half a minute.
  static void Disconnect(Connection connection) {
    connection.EndWriting();
    EXPECT_THROW(connection.Read<std::vector<std::byte>>(1 << 20), ConnectionLost);
  }
};

TEST_F(ConcurrentClientsTest, ServesRequestsInTheOrderOfTheirArrival) {
  Start(kOneAtATime);
  EXPECT_EQ(Figures().port, address.port);

  Load("T");
  std::list<Connection> waiting;
  for (std::int32_t i = 0; i < 4; ++i) {
    waiting.push_back(StartLongRequest("T"));
    AwaitFigures(1, i);
  }
  // Requests for the server's state don't wait.
  EXPECT_EQ(Ask(MakeHeader(action::serverInfo)).Read<std::int32_t>(), 1);

  for (std::int32_t left = 3; left >= 0; --left) {
    AwaitFigures(1, left);
    Disconnect(std::move(waiting.front()));
    waiting.pop_front();
  }
  AwaitFigures(0, 0);
}

TEST_F(ConcurrentClientsTest, ServesTwoHundredClientsAtOnce) {
  Start();
  std::vector<Connection> silent;
  for (int i = 0; i < 50; ++i) silent.emplace_back(address);
  std::vector<std::jthread> clients;
  for (int i = 0; i < 200; ++i) {
    clients.emplace_back([this] {
      for (int request = 0; request < 5; ++request) ExpectService();
    });
  }
}

TEST_F(ConcurrentClientsTest, ServesOthersWhileAClientIsSilent) {
  Start(kOneAtATime);
  Connection silent = AskSilently();
  ExpectService();
  silent.WriteText(U"x");
  silent.Expect();
  AwaitFigures(0, 0);
}

// Clients that time out and retry would fill the queue with abandoned requests.
TEST_F(ConcurrentClientsTest, DropsWaitingRequestsOfDisconnectedClients) {
  Start();
  InstanceState& instance = server->Instance();
  StatusBlock figures;
  const std::atomic<int> one = 1;
  Admission admission(one, figures);
  ClientLink noClient(nullptr, instance.end);
  const RequestContext first(instance, noClient);
  const Admission::Place place = admission.Enter(first);
  EXPECT_NE(place, nullptr);

  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  close(ends[0]);
  ClientLink gone(std::make_shared<QJSocket>(ends[1]), instance.end);
  EXPECT_EQ(admission.Enter(RequestContext(instance, gone)), nullptr);
}

TEST_F(ConcurrentClientsTest, EndsWhileClientsWaitForTheirTurn) {
  Start(kOneAtATime);
  Load("T");
  std::vector<Connection> waiting;
  for (std::int32_t i = 0; i < 3; ++i) waiting.push_back(StartLongRequest("T"));
  AwaitFigures(1, 2);
  server->Stop();
  EXPECT_TRUE(server->Ended().Wait().Ok());
}

// Silent clients would keep all of them.
TEST_F(ConcurrentClientsTest, AcceptsNoMoreClientsThanDescriptorsAllow) {
  {
    const LoweredLimit descriptors(RLIMIT_NOFILE, 100);
    Start();
  }
  std::vector<Connection> silent;
  for (int i = 0; i < 100; ++i) silent.emplace_back(address);
  ExpectService();
  EXPECT_THROW(silent.front().Read<std::int32_t>(), ConnectionLost);
}

}  // namespace
}  // namespace zolt
