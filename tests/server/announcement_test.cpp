// Information that the server publishes for other modules of the process.
#include <sys/socket.h>

#include "server/serve.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

// A server publishes pointers as named values of the host, and the tests fetch them as other
// modules would. They check that the values last until the server that published them stops, and
// that the published callback finds the request of the calling thread.
class AnnouncementTest : public ServerTest {
 protected:
  void* Published(TextView name) const {
    NamedValue value;
    return host->GetNamedValue(name, value).Ok() ? std::get<void*>(value) : nullptr;
  }
};

TEST_F(AnnouncementTest, LastsAsLongAsTheServer) {
  Start();
  const Text port = U"QJPLIM.ZOLTPORT" + FromAscii(std::to_string(address.port));
  ServerExtension* const first = server.get();
  {
    ServerOptions options;
    options.directory = directory.u32string();
    Server second(*host, *grid, options);
    ASSERT_TRUE(second.Start().Ok());
    // The second server must not replace the pointer, nor remove it when it is destroyed at the
    // end of this block.
    EXPECT_EQ(Published(U"zolt.extension"), first);
  }
  EXPECT_EQ(Published(U"zolt.extension"), first);
  EXPECT_TRUE(host->NamedValueExists(port));

  first->Stop();
  EXPECT_TRUE(first->Ended().Wait().Ok());
  EXPECT_EQ(Published(U"zolt.extension"), nullptr);
  EXPECT_FALSE(host->NamedValueExists(port));
}

TEST_F(AnnouncementTest, ReportsWhetherTheClientHasDisconnected) {
  Start();
  const auto check = reinterpret_cast<std::uint32_t (*)()>(Published(U"zolt.checkSocketCallback"));
  ASSERT_NE(check, nullptr);
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  auto peer = std::make_unique<QJSocket>(ends[0]);
  // The socket pair takes the place of a network connection, so the test can close the client's
  // end itself.
  ClientLink link(std::make_shared<QJSocket>(ends[1]), server->Instance().end);
  RequestContext ccx(server->Instance(), link);
  (void)RunAndReply(ccx, [&] {
    EXPECT_EQ(check(), 0u);
    // Closing the other end must be noticed within the same request.
    peer.reset();
    EXPECT_EQ(check(), ZOLT_E_CLIENT_IO.Code());
    return Status();
  });
  EXPECT_EQ(check(), 0u);  // this thread has no request any more
}

}  // namespace
}  // namespace zolt
