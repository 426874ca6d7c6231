/*
 * Checks sockets, listeners and selectors over real connections within this machine. The fixture
 * connects a client to a fresh listener and accepts it, so each of its tests starts with both ends
 * of one connection. Calls that have to overlap run in threads of the host handle, whose exit
 * status carries the result back. The tests compare the number of moved bytes as well as the
 * status, since a timeout or a lost peer can follow a partial transfer. The last test works
 * without the fixture and asks which user owns the other end.
 */
#include "host/api/sockets.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/prctl.h>
#include <sys/socket.h>

#include <cstddef>
#include <cstring>
#include <numeric>
#include <thread>

#include "host/api/descriptors.h"
#include "tests/host/bytes.h"
#include "tests/other_user.h"

namespace zolt {
namespace {

class Sockets : public testing::Test {
 protected:
  void SetUp() override {
    // Port 0 lets the system choose a free port. One thread can connect and then accept, because
    // the system completes the connection in the listener's queue before Accept is called.
    ASSERT_EQ(QJListener::Listen(0, QJListener::Reach::ThisHost, listener), ZOLT_OK);
    client = QJSocket::Connect("127.0.0.1", listener->Port());
    ASSERT_NE(client, nullptr);
    server = listener->Accept(Milliseconds(5000));
    ASSERT_NE(server, nullptr);
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJListener> listener;
  std::unique_ptr<QJSocket> client;
  std::unique_ptr<QJSocket> server;
};

TEST_F(Sockets, TransferMoreThanTheSystemBuffers) {
  std::vector<int> sent(5'000'000);
  std::iota(sent.begin(), sent.end(), 0);
  // The 20 MB don't fit into the buffers of the system, so writing and reading in one thread would
  // block forever. The shutdown after the last byte gives the reader its end of the stream.
  const auto writer = host->CreateThread("writer", [&] {
    const Transfer done = client->WriteAll(std::as_bytes(std::span(sent)));
    return done.status.Ok() ? client->ShutdownWrite() : done.status;
  });
  std::vector<int> received(sent.size());
  const Transfer done = server->ReadExactly(std::as_writable_bytes(std::span(received)), Milliseconds(60000));
  EXPECT_EQ(done.status, ZOLT_OK);
  EXPECT_EQ(writer->Exited().Wait(), ZOLT_OK);
  EXPECT_EQ(received, sent);

  std::byte more;
  // At the end of the stream, Read moves nothing and still succeeds. Only the client's direction
  // has ended, so the client doesn't regard its peer as closed.
  const Transfer end = server->Read({&more, 1});
  EXPECT_EQ(end.moved, 0u);
  EXPECT_EQ(end.status, ZOLT_OK);
  EXPECT_TRUE(server->PeerHasClosed());
  EXPECT_FALSE(client->PeerHasClosed());
}

TEST_F(Sockets, TimeLimitsHoldForTheWholeCall) {
  std::array<std::byte, 8> target;
  EXPECT_EQ(server->Read(target, Milliseconds(1)).status, QJ_E_WAIT_TIMEOUT);
  EXPECT_FALSE(server->WaitReadable(Milliseconds(1)));
  ASSERT_EQ(client->WriteAll(Bytes("abc")).status, ZOLT_OK);
  ASSERT_TRUE(server->WaitReadable());
  EXPECT_EQ(server->BytesAvailable(), 3u);
  // Three of eight bytes are there. The call waits for the other five until its limit and then
  // reports the three that it has already stored.
  const Transfer part = server->ReadExactly(target, Milliseconds(20));
  EXPECT_EQ(part.moved, 3u);
  EXPECT_EQ(part.status, QJ_E_WAIT_TIMEOUT);

  // Without a reader, writes must end by the time limit, too.
  const std::vector<std::byte> flood(64 << 20);
  const Transfer written = client->WriteAll(flood, Milliseconds(50));
  EXPECT_EQ(written.status, QJ_E_WAIT_TIMEOUT);
  EXPECT_LT(written.moved, flood.size());
}

TEST_F(Sockets, ReturnAStatusWhenThePeerIsLost) {
  std::array<std::byte, 8> target;
  ASSERT_EQ(client->WriteAll(Bytes("abc")).status, ZOLT_OK);
  client.reset();
  // The bytes sent before the close still arrive. An end after 3 of 8 bytes is an error for
  // ReadExactly, unlike the end that Read reports with ZOLT_OK.
  const Transfer part = server->ReadExactly(target);
  EXPECT_EQ(part.moved, 3u);
  EXPECT_EQ(part.status, QJ_E_SERVICE_MISSING);
  // A short write could succeed before the closed peer's answer arrives, so this one is large.
  const std::vector<std::byte> data(1 << 20);
  EXPECT_EQ(server->WriteAll(data).status, QJ_E_SERVICE_MISSING);  // without SIGPIPE
}

TEST_F(Sockets, ShutdownEndsCallsInOtherThreads) {
  // Two threads get this buffer, but no bytes are ever sent, so neither writes to it.
  std::array<std::byte, 8> target;
  const auto reader = host->CreateThread("reader", [&] { return server->ReadExactly(target).status; });
  const auto readerWithTimeLimit = host->CreateThread("patient", [&] {
    return client->Read(target, Milliseconds(60000)).moved == 0 ? Status() : ZOLT_E_TIMEOUT;
  });
  const auto acceptor = host->CreateThread(
      "acceptor", [&] { return listener->Accept() == nullptr ? Status() : ZOLT_E_TIMEOUT; });
  std::this_thread::sleep_for(Milliseconds(20));
  // Ends the calls at both ends: the server's own ReadExactly fails, while the client's Read sees
  // an ordinary end with no bytes moved.
  server->Shutdown();
  listener->Shutdown();
  EXPECT_EQ(reader->Exited().Wait(), QJ_E_SERVICE_MISSING);
  EXPECT_EQ(readerWithTimeLimit->Exited().Wait(), ZOLT_OK);
  EXPECT_EQ(acceptor->Exited().Wait(), ZOLT_OK);
  EXPECT_EQ(QJSocket::Connect("127.0.0.1", listener->Port()), nullptr);
}

TEST_F(Sockets, ListenersReachThisHostOrEverywhere) {
  std::unique_ptr<QJListener> other;
  EXPECT_EQ(QJListener::Listen(listener->Port(), QJListener::Reach::ThisHost, other), QJ_E_PORT_IN_USE);
  EXPECT_EQ(QJListener::Listen(listener->Port(), QJListener::Reach::Everywhere, other), QJ_E_PORT_IN_USE);
  ASSERT_EQ(QJListener::Listen(0, QJListener::Reach::Everywhere, other), ZOLT_OK);
  EXPECT_EQ(other->Accept(Milliseconds(1)), nullptr);
  const auto caller = QJSocket::Connect("localhost", other->Port(), Milliseconds(5000));
  ASSERT_NE(caller, nullptr);
  const auto v4 = QJSocket::Connect("127.0.0.1", other->Port(), Milliseconds(5000));
  ASSERT_NE(v4, nullptr);
  ASSERT_NE(other->Accept(), nullptr);
  EXPECT_EQ(other->Accept()->PeerAddress(), "127.0.0.1");
}

TEST_F(Sockets, SendShortMessagesImmediately) {
  for (const QJSocket* end : {client.get(), server.get()}) {
    int isSentAtOnce = 0;
    socklen_t length = sizeof isSentAtOnce;
    ASSERT_EQ(getsockopt(end->Descriptor(), IPPROTO_TCP, TCP_NODELAY, &isSentAtOnce, &length), 0);
    EXPECT_NE(isSentAtOnce, 0);
  }
}

TEST_F(Sockets, ReportTheEndWithTheLastBytes) {
  std::array<std::byte, 8> target;
  EXPECT_EQ(client->ReadAtOnce(target), 0u);
  ASSERT_EQ(server->WriteLast(Bytes("abc")).status, ZOLT_OK);
  EXPECT_EQ(client->ReadExactly(std::span(target).first(3)).status, ZOLT_OK);
  const Transfer end = client->Read(target);
  EXPECT_EQ(end.moved, 0u);
  EXPECT_EQ(end.status, ZOLT_OK);
  ASSERT_EQ(client->WriteAll(Bytes("de")).status, ZOLT_OK);  // the other direction stays open
  ASSERT_TRUE(server->WaitReadable());
  EXPECT_EQ(server->ReadAtOnce(target), 2u);
}

TEST_F(Sockets, SelectorsReportReadySockets) {
  QJSelector selector;
  ASSERT_EQ(selector.Add(listener->Descriptor()), ZOLT_OK);
  ASSERT_EQ(selector.Add(server->Descriptor()), ZOLT_OK);
  EXPECT_TRUE(selector.Wait(Milliseconds(1)).empty());

  ASSERT_EQ(client->WriteAll(Bytes("x")).status, ZOLT_OK);
  EXPECT_EQ(selector.Wait(), std::vector{server->Descriptor()});
  // The byte x is never read, so this socket stays readable and has to leave the selector before
  // the next Wait can report the listener alone.
  selector.Remove(server->Descriptor());
  const auto second = QJSocket::Connect("127.0.0.1", listener->Port());
  EXPECT_EQ(selector.Wait(), std::vector{listener->Descriptor()});
  selector.Remove(listener->Descriptor());

  const auto waker = host->CreateThread("waker", [&] {
    std::this_thread::sleep_for(Milliseconds(10));
    selector.Wake();
    return Status();
  });
  // No descriptor is left and there is no time limit, so only Wake can end this call.
  EXPECT_TRUE(selector.Wait().empty());
}

// Simulates a thread that may not query the system for sockets.
void RefuseQueries() {
  // A system call other than socket jumps over three rules to the last one, which allows it. For
  // socket, the first argument decides: AF_NETLINK fails with EAFNOSUPPORT, other families are
  // allowed.
  sock_filter rules[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAFNOSUPPORT),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program{std::size(rules), rules};
  // Without this flag, the system refuses a filter from a thread without privileges.
  ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
  ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

TEST(Users, AreIdentifiedByConnections) {
  // Only root can accept as another user. Otherwise both ends belong to the same user and the test
  // can't tell them apart.
  const uid_t user = geteuid() == 0 ? kOtherUser : geteuid();
  const std::pair<const char*, QJListener::Reach> ways[] = {{"127.0.0.1", QJListener::Reach::ThisHost},
                                                            {"127.0.0.1", QJListener::Reach::Everywhere},
                                                            {"::1", QJListener::Reach::Everywhere}};
  for (const auto& [host, reach] : ways) {
    std::unique_ptr<QJListener> listener;
    ASSERT_EQ(QJListener::Listen(0, reach, listener), ZOLT_OK);
    const auto client = QJSocket::Connect(host, listener->Port());
    if (!client) continue;  // IPv4 or IPv6 isn't available
    std::unique_ptr<QJSocket> server;
    StartAsUser(user, [&] { server = listener->Accept(); }).join();
    EXPECT_EQ(PeerUser(*client), user) << host;
    EXPECT_EQ(PeerUser(*server), geteuid()) << host;
    // The filter can't be removed from a thread again, so it gets a thread of its own. PeerUser
    // must find the same user without a netlink socket.
    std::thread([&client = *client, user] {
      RefuseQueries();
      EXPECT_EQ(PeerUser(client), user);
    }).join();
    server.reset();
    EXPECT_EQ(PeerUser(*client), static_cast<uid_t>(-1));
  }
}

}  // namespace
}  // namespace zolt
