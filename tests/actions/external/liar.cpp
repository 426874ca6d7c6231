// Replaces the program that runs external modules. The request's options select an invalid message to send.
#include <unistd.h>

#include <functional>
#include <map>
#include <string>

#include "engines/external/message_connection.h"

namespace zolt {
namespace {

// Sent instead of a valid declaration.
const std::map<std::string, InitReply> kDeclarations{
    {"short message", {.head = {4, 1100}}},
    {"half a message", {.head = {80, 1100}}},
    {"other message", {.head = {40, 4711}}},
    {"missing text", {.batchSize = 4096, .textChars = 9}},
    {"small batches", {.batchSize = 32}},
    {"negative columns", {.columnCount = -1, .batchSize = 4096}},
    {"endless columns", {.columnCount = 0x7FFFFFFF, .batchSize = 4096}},
    {"endless texts", {.columnTextBytes = 0x7FFFFFFC, .batchSize = 4096}},
};

// A module thread, which sends requests to the server over its connection.
struct Thread {
  MessageConnection& line;
  const Handle handle;

  // The answer starts as zeros. If nothing can be read, its status stays 0, which IsRefused
  // doesn't accept, so a lost connection counts as a wrong reaction.
  template <typename Answer>
  Answer Ask(std::int32_t code, Handle of, Handle other = 0) const {
    Answer answer{};
    (void)line.Write(ModuleRequest{{sizeof(ModuleRequest), code}, of, other});
    (void)line.Read(std::as_writable_bytes(std::span(&answer, 1)));
    return answer;
  }
  Handle Open() const { return Ask<HandleReply>(message::getRawRowIterator, handle).record; }
};

bool IsRefused(std::uint32_t status) { return Status(status) == QJ_E_SERVICE_REFUSED; }

// Return whether the server reacts correctly.
const std::map<std::string, std::function<bool(const Thread&)>> kQueries{
    {"unknown records",
     [](const Thread& thread) {
       // One valid iterator is opened first, so that the refusals below are due to the handles: a
       // made-up number, a thread where an iterator belongs, an iterator as a row or as a thread,
       // and the neighbour of a real handle.
       const Handle rows = thread.Open();
       return IsRefused(thread.Ask<RowsReply>(message::getNextRows, 4711).status) &&
              IsRefused(thread.Ask<RowsReply>(message::getNextRows, thread.handle).status) &&
              IsRefused(thread.Ask<RowsReply>(message::getNextRows, rows, rows).status) &&
              IsRefused(thread.Ask<HandleReply>(message::getRowIterator, rows).status) &&
              IsRefused(thread.Ask<HandleReply>(message::getRawRowIterator, thread.handle + 1).status) &&
              IsRefused(thread.Ask<ModuleReply>(message::addBufToFile, 4711).status);
     }},
    {"released records",
     [](const Thread& thread) {
       // The first release must succeed. After it the same handle has to be refused, both for a
       // second release and for other uses.
       const Handle rows = thread.Open();
       return thread.Ask<ModuleReply>(message::releaseRowIterator, rows).status == 0 &&
              IsRefused(thread.Ask<ModuleReply>(message::releaseRowIterator, rows).status) &&
              IsRefused(thread.Ask<ModuleReply>(message::seek, rows).status);
     }},
    {"locations",
     [](const Thread& thread) {
       const Handle rows = thread.Open();
       const Handle location = thread.Ask<HandleReply>(message::getRowLocation, rows).record;
       return location != 0 && thread.Ask<ModuleReply>(message::releaseRowLocation, location).status == 0;
     }},
    {"short request",
     [](const Thread& thread) {
       // The header announces 8 bytes, so the handles that belong to a request are missing. This
       // tells only whether the write worked; the server's reaction shows in the status of the
       // client's request.
       return thread.line.Write(MessageHeader{8, message::getNextRows}).Ok();
     }},
    {"wrapped length",
     [](const Thread& thread) {
       // At 4 bytes per character, 2^62 characters take 2^64 bytes, which becomes 0 in 64-bit
       // arithmetic. A length check that multiplies first would accept this.
       return thread.line.Write(RunReply{.textChars = std::int64_t{1} << 62}).Ok();
     }},
};

std::unique_ptr<MessageConnection> ConnectTo(std::int32_t port, const ProcessSecret& secret) {
  auto line =
      std::make_unique<MessageConnection>(QJSocket::Connect("127.0.0.1", static_cast<std::uint16_t>(port)));
  (void)line->Write(secret);
  return line;
}

// Plays one module thread: it connects, runs the query that the fault names, and reports the
// outcome as the status of the run, where it decides whether the client's request succeeds.
void RunOne(const RunThread& run, std::int32_t port, const ProcessSecret& secret, const std::string& fault) {
  if (fault == "no connection") return;
  // This connection is closed at the end of the statement. The right one follows below, so the run
  // can still succeed if the server ignores the wrong one.
  if (fault == "wrong secret") (void)ConnectTo(port, {});
  std::vector<std::unique_ptr<QJSocket>> unauthenticated;
  // For other faults the loop ends at once. The ten sockets send no secret and stay open until
  // this function returns, so the real connection has to get through beside them.
  while (fault == "idle connections" && unauthenticated.size() < 10) {
    unauthenticated.push_back(QJSocket::Connect("127.0.0.1", static_cast<std::uint16_t>(port)));
  }
  const auto line = ConnectTo(port, secret);
  const auto query = kQueries.find(fault);
  // A fault without a query, such as "wrong secret", counts as right once the thread has
  // connected.
  const bool isRight = query == kQueries.end() || query->second({*line, run.thread});
  (void)line->Write(RunReply{.status = isRight ? 0 : ZOLT_E_EXCEPTION.Code()});
}

void Serve(MessageConnection& server) {
  ProcessSecret secret;
  Message order;
  InitProcess init;
  if (server.Read(secret).Failed() || server.Read(order).Failed() || !order.Read(init)) return;
  // The texts follow the message without separators, so they must be read in this order and with
  // these lengths, even those that aren't used. The module's name is overwritten by the names of
  // the table and catalog.
  Text names, word, texts;
  std::vector<std::byte> code;
  std::vector<ExtColumn> columns;
  (void)server.Read(names, init.moduleChars);
  (void)server.Read(code, init.moduleBytes);
  (void)server.Read(names, init.tableNameChars + init.catalogChars);
  (void)server.Read(word, init.argumentChars);
  (void)server.Read(columns, init.columnCount);
  (void)server.Read(texts, init.columnTextBytes / std::int64_t{sizeof(QJChar)});
  const std::string fault(word.begin(), word.end());
  const auto declaration = kDeclarations.find(fault);
  // Words that aren't in the map, including the empty one, get a valid declaration, so that their
  // fault can occur later, in RunOne.
  const InitReply reply =
      declaration == kDeclarations.end() ? InitReply{.batchSize = 4096} : declaration->second;
  if (fault != "silence") (void)server.Write(reply);
  while (server.Read(order).Ok() && order.head.code == message::runThread) {
    RunThread run;
    (void)order.Read(run);
    (void)server.Write(RunReply());
    RunOne(run, init.port, secret, fault);
  }
  (void)server.Write(TermReply());
}

int Run() {
  QJSocket orders(STDIN_FILENO);
  StartMessage start;
  ProcessSecret secret;
  std::unique_ptr<QJListener> listener;
  (void)orders.ReadExactly(std::as_writable_bytes(std::span(&start, 1)));
  (void)orders.ReadExactly(secret);
  // Port 0 lets the system choose a free port. The server learns it from the write below and can
  // connect only then, so Accept has to come last.
  if (QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Failed()) return 1;
  const std::int32_t port = listener->Port();
  (void)orders.WriteAll(std::as_bytes(std::span(&port, 1)));
  MessageConnection server(listener->Accept());
  Serve(server);
  return 0;
}

}  // namespace
}  // namespace zolt

int main() { return zolt::Run(); }
