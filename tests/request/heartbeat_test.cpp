#include "request/heartbeat.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

namespace zolt {
namespace {

TEST(ProgressTest, IsReportedUntilTheStepEnds) {
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  QJSocket client(ends[0]);
  const ShutdownSignals end;
  ClientLink link(std::make_shared<QJSocket>(ends[1]), end);
  std::int32_t word = 0;
  const auto read = [&] {
    EXPECT_TRUE(client.ReadExactly(std::as_writable_bytes(std::span(&word, 1))).status.Ok());
  };
  {
    const Heartbeat heartbeat(link, 1, std::chrono::milliseconds(1));
    for (int i = 0; i < 3; ++i) {
      read();
      EXPECT_EQ(word, 1);
    }
  }
  { const Heartbeat heartbeat(link, 2, std::chrono::hours(1)); }  // too short for a message
  link.Write(std::int32_t{100});
  EXPECT_TRUE(link.Flush().Ok());
  while (word == 1) read();
  EXPECT_EQ(word, 100);
}

}  // namespace
}  // namespace zolt
