// Failures within a request must be reported in its reply.
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/socket.h>

#include <new>

#include "host/api/messages.h"
#include "request/action_codes.h"
#include "request/reply.h"
#include "request/request_state.h"
#include "server/serve.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

// Runs request steps and refusals against one end of a Unix socket pair and checks the words that
// arrive at the other end. AnswerOf wraps one end in a RequestContext, lets RunAndReply execute
// the step, and returns what the peer received as 32-bit words. The status code is the first of
// these words, and the text of a message starts at the fourth. Two tests call Refuse directly
// instead, where a ServerHello precedes the reply.
class FailureTest : public ServerTest {
 protected:
  // Returns the reply to a request that executes `step`.
  std::vector<std::uint32_t> AnswerOf(const std::function<Status(RequestContext&)>& step) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    QJSocket peer(ends[0]);
    ClientLink link(std::make_shared<QJSocket>(ends[1]), instance.end);
    RequestContext ccx(instance, link);
    (void)RunAndReply(ccx, [&] { return step(ccx); });
    // RunAndReply has returned by now, so the reply is already buffered and its length can be
    // taken from the socket.
    std::vector<std::uint32_t> answer(peer.BytesAvailable() / 4);
    EXPECT_TRUE(peer.ReadExactly(std::as_writable_bytes(std::span(answer))).status.Ok());
    return answer;
  }

  InstanceState instance{*host, *grid, Role::Soloist, {}};
};

TEST_F(FailureTest, ReportsFaultsAndExceptions) {
  // A page without access rights, so that reading it faults. The volatile type keeps the compiler
  // from dropping the read.
  const volatile int* const forbidden =
      static_cast<const int*>(mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  EXPECT_EQ(AnswerOf([&](auto&) { return Status(*forbidden); }).at(0), ZOLT_E_EXCEPTION_1.Code());
  EXPECT_EQ(AnswerOf([](auto&) -> Status { throw std::bad_alloc(); }).at(0), ZOLT_E_NO_MEMORY.Code());
  // The exception from at(1) on an empty vector must give the general code, unlike bad_alloc
  // above.
  EXPECT_EQ(AnswerOf([](auto&) { return Status(std::vector<unsigned>().at(1)); }).at(0),
            ZOLT_E_EXCEPTION.Code());
}

TEST_F(FailureTest, SendsTheFirstMessageOnly) {
  const auto answer = AnswerOf([](RequestContext& ccx) {
    (void)ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {"X", "T"});
    // This later status becomes the first word of the reply, while the text stays that of the
    // first report.
    return ccx.journal->Report(ZOLT_E_TABLE_NOT_FOUND, {"T"});
  });
  const Text expected = RenderMessage(ZOLT_E_VAR_NOT_FOUND, {"X", "T"});
  ASSERT_EQ(answer.size(), 3 + expected.size());
  EXPECT_EQ(answer[0], ZOLT_E_TABLE_NOT_FOUND.Code());
  EXPECT_EQ(answer[2], 4u);
  EXPECT_EQ(Text(answer.begin() + 3, answer.end()), expected);
}

// Other clients remove everything up to the first colon.
TEST_F(FailureTest, KeepsMessagesWithColons) {
  for (const bool isOurs : {true, false}) {
    const auto answer = AnswerOf([&](RequestContext& ccx) {
      if (isOurs) MutableStateOf(ccx).header = MakeHeader(action::summary);
      ccx.journal->Message(StatusLevel::Error, U"Line 1: too long");
      return ZOLT_E_PROGRAM_INVALID;
    });
    EXPECT_EQ(Text(answer.begin() + 3, answer.end()),
              isOurs ? U"Line 1: too long" : U"ERROR: Line 1: too long");
  }
}

TEST_F(FailureTest, NamesTheTable) {
  const auto answer = AnswerOf([](RequestContext& ccx) {
    MutableStateOf(ccx).header = MakeHeader(action::summary, "SALES");
    // The step reports no message itself, so the table name in the text has to come from the
    // header.
    return ZOLT_E_TABLE_NOT_FOUND;
  });
  EXPECT_EQ(Text(answer.begin() + 3, answer.end()), RenderMessage(ZOLT_E_TABLE_NOT_FOUND, {"SALES"}));
}

// A message without its arguments would be useless.
TEST_F(FailureTest, OmitsMessagesWithoutArguments) {
  const auto answer = AnswerOf([](auto&) { return ZOLT_E_VAR_NOT_FOUND; });
  EXPECT_EQ(answer, (std::vector{ZOLT_E_VAR_NOT_FOUND.Code(), 0u}));
}

TEST_F(FailureTest, RepliesOnce) {
  const auto answer = AnswerOf([](RequestContext& ccx) {
    // The step replies itself here. A second reply from RunAndReply would add words after the 7.
    SendRCAndMessages(ccx, {});
    ccx.client.Write(std::int32_t{7});
    return Status();
  });
  EXPECT_EQ(answer, (std::vector{0u, 7u}));
}

TEST_F(FailureTest, ReportsWhenThereIsNoThread) {
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  QJSocket peer(ends[0]);
  Refuse(instance, std::make_shared<QJSocket>(ends[1]));
  ServerHello hello;
  std::array<std::uint32_t, 3> reply;
  ASSERT_TRUE(peer.ReadExactly(std::as_writable_bytes(std::span(&hello, 1))).status.Ok());
  ASSERT_TRUE(peer.ReadExactly(std::as_writable_bytes(std::span(reply))).status.Ok());
  EXPECT_EQ(hello.serverFlags, 0u);
  EXPECT_EQ(reply[0], ZOLT_E_THREAD_START.Code());
  EXPECT_EQ(reply[2], 4u);
}

TEST_F(FailureTest, TellsOurClientsThatAllConnectionsAreInUse) {
  // Returns the message for a client that sends this header.
  const auto messageFor = [this](const QJPLIM_ACTION& header) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    QJSocket peer(ends[0]);
    // Written before Refuse is called, as both ends are used by the same thread and the header
    // must be waiting in the socket.
    EXPECT_TRUE(peer.WriteAll(std::as_bytes(std::span(&header, 1))).status.Ok());
    Refuse(instance, std::make_shared<QJSocket>(ends[1]), 20);
    std::vector<std::byte> reply(peer.BytesAvailable());
    EXPECT_TRUE(peer.ReadExactly(reply).status.Ok());
    // What follows the hello is three words and then the characters, so with 4-byte characters 60
    // bytes after the hello hold 15 - 3 = 12 characters.
    Text message((reply.size() - sizeof(ServerHello)) / sizeof(QJChar) - 3, U'\0');
    std::ranges::copy(std::span(reply).last(message.size() * sizeof(QJChar)),
                      std::as_writable_bytes(std::span(message)).begin());
    return ToUtf8(message);
  };
  QJPLIM_ACTION header = MakeHeader(action::serverVersion);
  EXPECT_THAT(messageFor(header), testing::StartsWith("All 20 connections of the server are in use."));
  // This is the sole difference from the header above, and it must lead to the general text
  // without the number of connections.
  header.flags2 = 0;
  EXPECT_EQ(messageFor(header), GetMessageText(ZOLT_E_THREAD_START));
}

}  // namespace
}  // namespace zolt
