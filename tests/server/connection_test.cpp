// Clients whose server has just been started or can't be reached, and other programs on its port.
#include <netinet/in.h>
#include <sys/socket.h>

#include <thread>

#include "tests/server/client_program.h"

namespace zolt {
namespace {

// The system refuses connections until the server listens. The first connection is closed, as a container
// does whose server isn't ready.
TEST(ConnectionTest, WaitsForAServerThatIsStarting) {
  const int bound = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  sockaddr_in address{
      .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  ASSERT_EQ(bind(bound, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  QJListener listener(bound);
  const std::jthread server([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ASSERT_EQ(listen(bound, 1), 0);
    (void)listener.Accept();
    const std::unique_ptr<QJSocket> client = listener.Accept();
    const ServerHello hello{.serverFlags = ServerHello::kLogs};
    (void)client->WriteAll(std::as_bytes(std::span(&hello, 1)));
  });
  EXPECT_EQ(Connection({.port = listener.Port()}).Hello().serverFlags, ServerHello::kLogs);
}

using ConnectionSlow = ClientProgram;

TEST_F(ConnectionSlow, ReportsSilentPrograms) {
  std::unique_ptr<QJListener> listener;
  ASSERT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
  const std::jthread other([&] {
    const std::unique_ptr<QJSocket> client = listener->Accept();
    (void)client->WriteAll(std::as_bytes(std::span("220 mail", 8)));
    (void)client->WaitReadable();  // until the client gives up
  });
  const Answer answer = Run("zolt tables --port " + std::to_string(listener->Port()));
  EXPECT_EQ(answer.exitCode, 1);
  EXPECT_THAT(answer.text, testing::HasSubstr("may not be a zolt server"));
}

// Another program may use the usual port already; otherwise this test does.
TEST_F(ClientProgram, ShowsHowToUseAServerOnAnotherPort) {
  std::unique_ptr<QJListener> listener;
  (void)QJListener::Listen(7000, QJListener::Reach::Everywhere, listener);
  const std::string said =
      Run("zoltserver --log none --threads 2 > " + file + " & while kill -0 $! && ! grep -q port " + file +
          "; do sleep 0.05; done; kill $!; wait; cat " + file)
          .text;
  const std::string port = said.substr(said.rfind(' ') + 1);
  EXPECT_THAT(said, testing::EndsWith("port " + port));
  if (port == "7000\n") GTEST_SKIP() << "The other program has just ended.";
  EXPECT_THAT(said,
              testing::HasSubstr("Port 7000 is in use. To use this server, type: export ZOLT_PORT=" + port));
}

}  // namespace
}  // namespace zolt
