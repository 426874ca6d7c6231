/*
 * Floods a listener with clients that send nothing or the wrong words, then checks that a client
 * with the secret still gets through. The sockets are kept in `all`, because destroying one
 * disconnects its client.
 */
#include "runtime/process/secret_listener.h"

#include <gtest/gtest.h>

#include "tests/host/bytes.h"

namespace zolt {
namespace {

TEST(SecretListener, AcceptsClientsThatKnowTheSecret) {
  std::unique_ptr<QJListener> listener;
  ASSERT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
  SecretListener expected(*listener, Bytes("open sesame"));
  std::vector<std::unique_ptr<QJSocket>> all;
  const auto connect = [&](std::string_view words) {
    all.push_back(QJSocket::Connect("127.0.0.1", listener->Port()));
    (void)all.back()->WriteAll(Bytes(words));
  };
  constexpr Milliseconds kShort{1}, kLong{60'000};
  for (int i = 0; i < 200; ++i) connect(i % 3 ? "" : "open barley");
  all.resize(150);  // the others disconnect
  EXPECT_EQ(expected.AcceptExpected(kShort), nullptr);

  for (const std::string_view more : {"", "how are you?"}) {
    // Half of the secret must survive a wait that ends without a client: the rest arrives before
    // the next call, which must join both parts. Bytes after the secret are left for whoever reads
    // the accepted socket.
    connect("open");
    EXPECT_EQ(expected.AcceptExpected(kShort), nullptr);
    (void)all.back()->WriteAll(Bytes(" sesame" + std::string(more)));
    const auto accepted = expected.AcceptExpected(kLong);
    ASSERT_NE(accepted, nullptr);
    std::vector<std::byte> rest(more.size());
    EXPECT_TRUE(accepted->ReadExactly(rest).status.Ok());
    EXPECT_TRUE(std::ranges::equal(rest, Bytes(more)));
  }
}

}  // namespace
}  // namespace zolt
