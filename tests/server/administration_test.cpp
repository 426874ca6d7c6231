// Administrative requests to the server.
#include <array>
#include <cmath>

#include "client/administration.h"
#include "host/api/items.h"
#include "request/action_codes.h"
#include "request/wire.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

// The tests ask a server to describe itself, to stop and to change settings, and check how it
// reports a port in use and stores its keys. They send a header, answer the challenge if the
// action has one, and compare the status, in part by its number. Those for a wrong key expect a
// refusal in place of the go-ahead.
TEST_F(ServerTest, DescribesItself) {
  Start();
  Connection connection = Ask(MakeHeader(action::serverInfo));
  EXPECT_EQ(connection.Read<std::int32_t>(), 1);
  const auto info = connection.Read<QJPLIM_SERVERINFO>();
  EXPECT_EQ(info.tableCount, 0);
  EXPECT_EQ(info.workerCount, 0);
  EXPECT_EQ(FieldText(info.encoding), U"UTF-8");
  EXPECT_EQ(FieldText(info.locale), U"en_US");
  EXPECT_EQ(FieldText(info.startText).size(), 24u);
  EXPECT_GE(info.lastConnection, info.startTime);

  const auto machine = connection.Read<std::string>(connection.Read<std::int32_t>());
  EXPECT_EQ(machine, grid->ProcessorName());
  EXPECT_EQ((connection.Read<std::array<std::int32_t, 3>>()), (std::array{0, 0, 0}));
}

TEST_F(ServerTest, StopsForTheRightKeyOnly) {
  Start();
  for (const std::uint64_t wrong : {std::uint64_t{0}, ~std::uint64_t{0}}) {
    Connection connection = Ask(MakeHeader(action::terminate));
    connection.AnswerChallenge(wrong);
    EXPECT_EQ(connection.ReadStatus().status.Code(), 0x84BFC83Fu);
  }
  // The refused requests must leave the server at work.
  ExpectService();
  EXPECT_FALSE(server->Ended().IsPosted());

  // A client that is connected but sends nothing must not keep the server from ending, so this
  // connection has to be open before the stop.
  const Connection silent(address);
  StopServer(address);
  EXPECT_TRUE(server->Ended().Wait().Ok());
}

class SettingsTest : public ServerTest {
 protected:
  std::uint32_t Set(const QJPLIM_SETPARM& parameters) {
    Connection connection = Ask(MakeHeader(action::setParm));
    connection.AnswerChallenge();
    // The parameters may only be written after the server has accepted the key; for a wrong key it
    // sends a status instead.
    connection.Expect();
    connection.Write(parameters);
    return connection.ReadStatus().status.Code();
  }
};

TEST_F(SettingsTest, AcceptsValidSettings) {
  Start();
  const auto number = [](std::int32_t kind, std::int32_t value) {
    QJPLIM_SETPARM parameters{};
    parameters.kind = kind;
    parameters.number = value;
    return parameters;
  };
  // For this kind 4095 is still accepted, while 4096 and 0 are refused.
  EXPECT_EQ(Set(number(1, 4095)), 0u);
  EXPECT_EQ(Set(number(1, 4096)), 0x84BFC80Eu);
  EXPECT_EQ(Set(number(1, 0)), 0x84BFC80Eu);
  EXPECT_EQ(Set(number(6, 1)), 0u);
  EXPECT_EQ(Set(number(77, 0)), 0u);
  for (const std::int32_t ofGrids : {3, 4, 5, 7}) EXPECT_EQ(Set(number(ofGrids, 0)), 0x84BFC80Eu);

  Connection connection = Ask(MakeHeader(action::setParm));
  connection.AnswerChallenge(1);
  EXPECT_EQ(connection.ReadStatus().status.Code(), 0x84BFC872u);
}

using ForcedStopSlow = ServerTest;

TEST_F(ForcedStopSlow, EndsTheProcessWhenARequestDoesNotEnd) {
  // In this style the child process runs the test anew instead of going on from a fork, which
  // would lack the other threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto stop = [this] {
    Start();
    // The log function never returns, so the request made by ExpectService can't end. The loop is
    // needed because pause returns after a handled signal.
    server->Instance().log = [](const RequestContext&, Status) {
      for (;;) pause();
    };
    ExpectService();
    // The child exits while the server is being destroyed, so the fixture can't clean up after it.
    std::filesystem::remove_all(directory);
    server.reset();
  };
  EXPECT_EXIT(stop(), testing::ExitedWithCode(0), "a request that didn't stop");
}

TEST_F(ServerTest, ReportsThatThePortIsInUse) {
  Start();
  ServerOptions options;
  options.port = address.port;
  options.directory = directory.u32string();
  Server second(*host, *grid, options);
  EXPECT_EQ(second.Start(), ZOLT_E_PORT_IN_USE);
  const std::string port = std::to_string(address.port);
  // The port must be named in the last line of the journal, not only in the status.
  EXPECT_NE(host->Journal().Lines().back().text.find(FromAscii(port)), Text::npos);
}

TEST_F(ServerTest, ReturnsItsKeysToAuthorizedClients) {
  ServerOptions options;
  options.access = 0640;
  Start(options);
  const auto rights = [](const Text& path) {
    return static_cast<unsigned>(std::filesystem::status(path).permissions());
  };
  std::vector<std::pair<unsigned, std::uint64_t>> stores;
  for (const auto& file : std::filesystem::directory_iterator(directory)) {
    const Text path = file.path().u32string();
    std::int32_t port = 0;
    std::uint64_t key = 0;
    EXPECT_TRUE(ItemStore(path).Read("PortNumber", port).Ok());
    EXPECT_TRUE(ItemStore(path).Read("Key", key).Ok());
    EXPECT_EQ(port, address.port);
    stores.emplace_back(rights(path), key);
  }
  // Sorting by permissions makes the order of the directory irrelevant: the two stores with 0700
  // come first, the one with 0740 last.
  std::sort(stores.begin(), stores.end());
  ASSERT_EQ(stores.size(), 3u);
  EXPECT_EQ(stores[0].first, 0700u);
  EXPECT_EQ(stores[1].first, 0700u);
  // This is the requested 0640 and the execute bit of the owner, 0100.
  EXPECT_EQ(stores[2].first, 0740u);
  EXPECT_NE(stores[0].second, stores[1].second);
}

}  // namespace
}  // namespace zolt
