// An external module that is a program: it doubles the numbers that it reads.
#include <unistd.h>

#include <thread>
#include <vector>

#include "engines/external/message_connection.h"

namespace zolt {
namespace {

// What the server tells a program that it starts: the port to connect to, and a secret.
struct StartData {
  ProgramStartMessage message;
  ProcessSecret secret;

  // The secret must be the first thing written, ahead of any message. Serve opens one connection
  // for its orders and a further one for each thread that it starts.
  std::unique_ptr<MessageConnection> Open() const {
    auto connection = std::make_unique<MessageConnection>(
        QJSocket::Connect("127.0.0.1", static_cast<std::uint16_t>(message.port)));
    (void)connection->Write(secret);
    return connection;
  }
};

// Reads the leading fields of a record. The message may be longer, for newer programs.
template <typename Record>
Record Begin(const Message& message) {
  // The copy starts behind the header, which isn't part of the rest. A longer message is cut to
  // the size of Record, and a shorter one leaves the last fields unset, so Serve compares the
  // length with an expected one before it calls this.
  Record record;
  std::memcpy(reinterpret_cast<std::byte*>(&record) + sizeof message.head, message.rest.data(),
              std::min(message.rest.size(), sizeof record - sizeof message.head));
  return record;
}

template <typename Answer>
Answer Ask(MessageConnection& server, ModuleRequest query, std::span<const std::byte> data = {}) {
  // The request and its data go out in two writes but form one message, so the length must cover
  // both.
  query.head.length = static_cast<std::int32_t>(sizeof query + data.size());
  Answer answer{};
  (void)server.Write(query);
  (void)server.Write(data);
  (void)server.Read(std::as_writable_bytes(std::span(&answer, 1)));
  return answer;
}

void RunOn(MessageConnection& server, Handle thread, std::size_t columns) {
  const Handle rows = Ask<HandleReply>(server, {{0, message::getRawRowIterator}, thread, 0}).record;
  std::vector<double> values;
  // The first request passes row 0. Each answer names the row to continue from, and 0 ends the
  // loop, but not before the values that came with that answer are sent back.
  for (Handle row = 0;;) {
    const auto answer = Ask<RowsReply>(server, {{0, message::getNextRows}, rows, row});
    (void)server.Read(values, static_cast<std::int64_t>(columns) * answer.count);
    for (double& value : values) value *= 2;
    const auto bytes = std::as_bytes(std::span(values));
    if (!values.empty()) (void)Ask<ModuleReply>(server, {{0, message::addBufToFile}, thread, 0}, bytes);
    if ((row = answer.row) == 0) break;
  }
  (void)Ask<ModuleReply>(server, {{0, message::releaseRowIterator}, rows, 0});
  (void)server.Write(RunReply());
}

int Fail(MessageConnection& server, TextView why) {
  FailureReply reply;
  // The reply's own length is already set, so the text is added to it: "It wants no rows." adds 17
  // * sizeof(QJChar) bytes.
  reply.head.length += static_cast<std::int32_t>(why.size() * sizeof(QJChar));
  reply.textChars = static_cast<std::int32_t>(why.size());
  (void)server.Write(reply);
  (void)server.Write(std::as_bytes(std::span(why)));
  return 1;
}

int Serve() {
  StartData startData;
  QJSocket orders(STDIN_FILENO);
  if (orders.ReadExactly(std::as_writable_bytes(std::span(&startData, 1))).status.Failed()) return 1;
  const std::unique_ptr<MessageConnection> server = startData.Open();
  Message order;
  if (server->Read(order).Failed() || order.head.length != kInitOfProgram) return 1;
  const auto init = Begin<InitProcess>(order);
  Text names, option, texts;
  std::vector<ExtColumn> columns;
  (void)server->Read(names, init.tableNameChars + init.catalogChars);
  (void)server->Read(option, init.argumentChars);
  (void)server->Read(columns, init.columnCount);
  (void)server->Read(texts, init.columnTextBytes / std::int64_t{sizeof(QJChar)});
  if (option == U"fail") return Fail(*server, U"It wants no rows.");
  if (option == U"hang") pause();

  InitReply reply;
  // The output has the layout of the input because RunOn doubles the values where they lie and
  // sends the same bytes back.
  reply.columnCount = init.columnCount;
  reply.columnTextBytes = init.columnTextBytes;
  reply.recordLength = static_cast<std::int32_t>(init.rowBytes);
  reply.batchSize = 1 << 16;
  (void)server->Write(reply);
  (void)server->Write(std::as_bytes(std::span(columns)));
  (void)server->Write(std::as_bytes(std::span(texts)));
  std::vector<std::jthread> threads;
  while (server->Read(order).Ok() && order.head.code == message::runThread) {
    if (order.head.length != kRunOfProgram) return 1;
    std::shared_ptr<MessageConnection> own = startData.Open();
    (void)server->Write(RunReply());
    // The thread's handle is taken from the order here, outside the new thread, because the next
    // Read overwrites the order. The lambda's copy of the pointer keeps the connection open until
    // RunOn returns.
    threads.emplace_back(
        [&, own, thread = Begin<RunThread>(order).thread] { RunOn(*own, thread, columns.size()); });
  }
  // Destroying the threads joins them, so their last rows are sent before the server learns that
  // the program has ended.
  threads.clear();
  (void)server->Write(TermReply());
  return 0;
}

}  // namespace
}  // namespace zolt

int main() { return zolt::Serve(); }
