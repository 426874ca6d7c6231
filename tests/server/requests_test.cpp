#include <array>

#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

constexpr std::int32_t kServerVersion = 60;

TEST_F(ServerTest, AnswersItsVersion) {
  Start();
  Connection connection(address);
  EXPECT_EQ(connection.Hello().version, 13);
  EXPECT_EQ(connection.Hello().serverFlags, 0x80000000u);
  EXPECT_NE(connection.Hello().representation.byteOrder, 0);

  connection.Write(MakeHeader(kServerVersion));
  EXPECT_EQ((connection.Read<std::array<std::int32_t, 6>>()), (std::array{0, 16, 1, 0, 9, 13}));
}

TEST_F(ServerTest, RefusesUnknownActions) {
  Start();
  for (const std::int32_t action : {99, 1, 0, -1, 98}) {
    Connection connection(address);
    connection.Write(MakeHeader(action));
    const StatusReply reply = connection.ReadStatus();
    EXPECT_EQ(reply.status.Code(), 0x84BFC807u);
    EXPECT_EQ(reply.level, StatusLevel::Error);
    EXPECT_EQ(reply.message, RenderMessage(ZOLT_E_TABLE_STATE_807));
  }
}

}  // namespace
}  // namespace zolt
