// Many clients at once, and how they wait for each other.
#include <fstream>
#include <functional>
#include <thread>

#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

class CrowdTest : public ServerTest {
 protected:
  // The server's figures, as tools outside of it read them.
  RuntimeStatusBlock Figures() const {
    const std::string end = "_" + std::to_string(getpid());
    for (const auto& file : std::filesystem::directory_iterator("/dev/shm")) {
      const std::string name = file.path().filename();
      if (!name.starts_with("runtime_") || !name.ends_with(end)) continue;
      RuntimeStatusBlock block{};
      std::ifstream(file.path()).read(reinterpret_cast<char*>(&block), sizeof block);
      return block;
    }
    ADD_FAILURE() << "no status block";
    return {};
  }

  void AwaitFigures(std::int32_t running, std::int32_t pending) const {
    for (;;) {
      const RuntimeStatusBlock block = Figures();
      if (HasFailure() || (block.running == running && block.pending == pending)) return;
      std::this_thread::yield();
    }
  }

  // A request that keeps its place until it gets the end of its body.
  Connection Occupy() {
    QJPLIM_ACTION header = MakeHeader(action::serverVersion);
    header.whereLength = 1;
    return Ask(header);
  }
};

TEST_F(CrowdTest, ServesRequestsInTheOrderOfTheirArrival) {
  ServerOptions options;
  options.maxConcurrent = 1;
  Start(options);
  EXPECT_EQ(Figures().port, address.port);

  std::vector<Connection> waiting;
  for (std::int32_t i = 0; i < 4; ++i) {
    waiting.push_back(Occupy());
    AwaitFigures(1, i);
  }
  // Who only looks at the server doesn't wait.
  EXPECT_EQ(Ask(MakeHeader(action::serverInfo)).Read<std::int32_t>(), 1);

  for (std::int32_t i = 0; i < 4; ++i) {
    waiting[i].WriteText(U"x");
    waiting[i].Expect();
    AwaitFigures(i < 3 ? 1 : 0, std::max(2 - i, 0));
  }
}

TEST_F(CrowdTest, AnswersTwoHundredClientsAtOnce) {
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

TEST_F(CrowdTest, ServesOthersWhileAClientIsSilent) {
  ServerOptions options;
  options.maxConcurrent = 1;
  Start(options);
  Connection silent = Occupy();
  AwaitFigures(1, 0);
  ExpectService();
  silent.WriteText(U"x");
  silent.Expect();
  AwaitFigures(0, 0);
}

TEST_F(CrowdTest, EndsWhileClientsWaitForTheirTurn) {
  ServerOptions options;
  options.maxConcurrent = 1;
  Start(options);
  std::vector<Connection> waiting;
  for (std::int32_t i = 0; i < 3; ++i) waiting.push_back(Occupy());
  AwaitFigures(1, 2);
  server->Stop();
  EXPECT_TRUE(server->Ended().Wait().Ok());
}

}  // namespace
}  // namespace zolt
