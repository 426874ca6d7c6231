#include "request/client_link.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

namespace zolt {
namespace {

class ClientLinkTest : public testing::Test {
 protected:
  ClientLinkTest() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    link.emplace(std::make_shared<QJSocket>(ends[0]), end);
    client.emplace(ends[1]);
  }

  // Returns the number of bytes that the client has received, and whether it has seen the end.
  std::pair<std::size_t, bool> Received() {
    std::byte room[64];
    const std::size_t received = client->ReadAtOnce(room);
    return {received, client->PeerHasClosed()};
  }

  ShutdownSignals end;
  std::optional<ClientLink> link;
  std::optional<QJSocket> client;
};

TEST_F(ClientLinkTest, BatchesRepliesToPipelinedRequests) {
  const std::int32_t words[] = {1, 2};
  ASSERT_EQ(client->WriteAll(std::as_bytes(std::span(words))).status, ZOLT_OK);
  for (const std::int32_t expected : words) {
    std::int32_t word = 0;
    link->Write(expected);
    ASSERT_EQ(link->Read(word), ZOLT_OK);
    EXPECT_EQ(word, expected);
  }
  EXPECT_EQ(Received(), std::pair(std::size_t{0}, false));
  EXPECT_EQ(link->Conclude(), ZOLT_OK);
  EXPECT_EQ(Received(), std::pair(sizeof words, true));
}

TEST_F(ClientLinkTest, SendsFurtherDataToClientsThatWait) {
  link->KeepOpen();
  link->Write(std::int32_t{1});
  EXPECT_EQ(link->Conclude(), ZOLT_OK);
  EXPECT_EQ(Received(), std::pair(sizeof(std::int32_t), false));
  link->Write(std::int32_t{2});
  ASSERT_EQ(client->ShutdownWrite(), ZOLT_OK);
  link->Finish(Milliseconds(60'000));
  EXPECT_EQ(Received(), std::pair(sizeof(std::int32_t), true));
}

}  // namespace
}  // namespace zolt
