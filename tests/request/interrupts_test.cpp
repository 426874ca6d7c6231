#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>

#include "request/flags.h"
#include "request/request.h"
#include "request/request_state.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// A request whose client is the other end of a socket pair.
class InterruptsTest : public testing::Test {
 protected:
  InterruptsTest() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    link.emplace(std::make_shared<QJSocket>(ends[0]), instance.end);
    client.emplace(ends[1]);
  }

  // Keeps the threads of a request busy until they are interrupted, and meanwhile calls `act`.
  Status WorkWhile(const std::function<void()>& act, std::int32_t timeLimit = -1, std::uint32_t flags2 = 0) {
    RequestContext ccx(instance, *link);
    MutableStateOf(ccx).header.timeLimit = timeLimit;
    MutableStateOf(ccx).header.flags2 = flags2;
    const auto acting = std::async(std::launch::async, [&] {
      std::this_thread::sleep_for(Milliseconds(20));
      act();
    });
    return ccx.Threads().Run([](PoolThread& thread) {
      while (!thread.MustStop()) std::this_thread::yield();
      return Status();
    });
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  InstanceState instance{*host, *grid, Role::Soloist, {.threads = 2}};
  std::optional<ClientLink> link;
  std::optional<QJSocket> client;
};

TEST_F(InterruptsTest, EndsWhenTheClientDisconnects) {
  EXPECT_EQ(WorkWhile([&] { client.reset(); }), ZOLT_E_CLIENT_IO);
}

TEST_F(InterruptsTest, EndsWhenTheClientCancels) {
  const std::byte word{1};
  EXPECT_EQ(WorkWhile([&] { (void)client->WriteAll({&word, 1}); }), ZOLT_E_CLIENT_IO);
}

TEST_F(InterruptsTest, EndsWithTheServer) {
  const auto end = [&] { instance.end.reading.request_stop(); };
  EXPECT_EQ(WorkWhile(end, -1, flag2::probeClient), ZOLT_E_CLIENT_IO);
  EXPECT_EQ(WorkWhile(end), ZOLT_E_CLIENT_IO);
}

TEST_F(InterruptsTest, EndsAtItsTimeLimitAndIgnoresClientsOnRequest) {
  EXPECT_EQ(WorkWhile([&] { client.reset(); }, 1, flag2::probeClient), ZOLT_E_TIMEOUT);
}

}  // namespace
}  // namespace zolt
