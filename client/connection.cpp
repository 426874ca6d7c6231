#include "client/connection.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <random>

#include "client/mail_road.h"
#include "host/api/language.h"
#include "host/api/messages.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/process/keys.h"

namespace zolt {
namespace {

std::unique_ptr<QJSocket> Open(const ServerAddress& server) {
  if (server.road) return server.road->Connect();
  auto socket = QJSocket::Connect(server.host, server.port);
  if (socket) return socket;
  throw ConnectionLost("No server answers at " + server.host + ":" + std::to_string(server.port) +
                       ". Does zoltserver run there?");
}

std::string Explain(const StatusReply& reply) {
  const std::string text = ToUtf8(reply.message);
  return text.empty() ? std::string(GetMessageText(reply.status)) : text;
}

}  // namespace

RequestFailed::RequestFailed(StatusReply answer)
    : std::runtime_error(Explain(answer)), reply(std::move(answer)) {}

QJPLIM_ACTION MakeHeader(std::int32_t action, std::string_view tableName) {
  QJPLIM_ACTION header{};
  if (tableName.size() >= sizeof header.tableName) throw std::runtime_error("The table name is too long.");
  header.action = action;
  header.flags = flag::readByGeneral;
  header.clientLevel = 0x10009;
  header.timeLimit = -1;
  std::ranges::copy(tableName, header.tableName);
  return header;
}

Connection::Connection(std::unique_ptr<QJSocket> opened)
    : socket(std::move(opened)), buffer(std::size_t{64} << 10) {}

Connection Connection::ToWorker(const ServerAddress& worker, std::uint64_t token) {
  Connection connection(Open(worker));
  connection.Write(token);
  return connection;
}

Connection::Connection(const ServerAddress& server) : Connection(Open(server)) {
  keys = server.keys;
  hello = Read<ServerHello>();
  if (hello.version != ServerHello().version) {
    throw ConnectionLost("What answers at " + server.host + ":" + std::to_string(server.port) +
                         " is no zolt server, or one of another version.");
  }
}

void Connection::Write(std::span<const std::byte> data) {
  if (socket->WriteAll(data).status.Failed()) throw ConnectionLost("The server closed the connection.");
}

void Connection::Read(std::span<std::byte> target) {
  for (;;) {
    const std::size_t count = std::min(target.size(), unread.size());
    std::copy_n(unread.data(), count, target.data());
    unread = unread.subspan(count);
    target = target.subspan(count);
    if (target.empty()) return;
    const bool isLarge = target.size() >= buffer.size();
    const Transfer transfer = isLarge ? socket->ReadExactly(target) : socket->Read(buffer);
    if (transfer.status.Failed() || transfer.moved == 0) {
      throw ConnectionLost("The server closed the connection.");
    }
    if (isLarge) return;
    unread = std::span(buffer).first(transfer.moved);
  }
}

StatusReply Connection::ReadMessage(Status status) {
  StatusReply reply;
  reply.status = status;
  if (reply.status.Ok()) return reply;
  auto length = Read<std::int32_t>();
  if (length < 0) {  // a status: that of the answer, after one for a step on the way to it
    reply.status = Status(static_cast<std::uint32_t>(length));
    length = Read<std::int32_t>();
  }
  if (length <= 0) return reply;
  reply.level = static_cast<StatusLevel>(Read<std::int32_t>());
  reply.message = Read<Text>(length);
  return reply;
}

void Connection::Expect() {
  StatusReply reply = ReadStatus();
  if (reply.status.Failed()) throw RequestFailed(std::move(reply));
}

std::vector<std::int32_t> Connection::ReadPorts() {
  const auto workers = Read<std::int32_t>();  // or a status, which is negative
  if (workers < 0) throw RequestFailed(ReadMessage(Status(static_cast<std::uint32_t>(workers))));
  return Read<std::vector<std::int32_t>>(std::int64_t{workers} + 1);
}

Text Connection::ReadChallenge() {
  constexpr std::int32_t kLongestName = 1023;  // of an item store
  Expect();
  const auto length = Read<std::int32_t>();
  if (length > kLongestName) throw ConnectionLost("No server speaks like this.");
  return Read<Text>(length);
}

std::uint64_t Connection::FindKey(const Text& store) {
  if (store.empty()) return ProtectionEntry::kNoKey;
  const std::uint64_t key = getKeyFromStore(store);
  if (key != ProtectionEntry::kNoKey || keys.empty()) return key;
  isElsewhere = true;
  std::filesystem::path copy = keys;
  if (std::filesystem::is_directory(copy)) copy /= std::filesystem::path(store).filename();
  return getKeyFromStore(copy.u32string());
}

void Connection::AnswerChallenge() { Write(FindKey(ReadChallenge())); }

void Connection::AnswerChallenge(std::uint64_t key) {
  ReadChallenge();
  Write(key);
}

void Connection::ProveRight() {
  AnswerChallenge();
  Expect();
}

std::uint64_t DrawToken(QJPLIM_ACTION& header) {
  std::random_device source;
  const std::uint64_t token = std::uint64_t{source()} << 32 | source();
  header.flags2 |= flag2::workersAskForToken;
  std::memcpy(&header.value1, &token, sizeof token);
  return token;
}

std::vector<std::string> HostsOfWorkers(const ServerAddress& server,
                                        const std::vector<std::string>& machines) {
  std::array<char, 256> own{};
  (void)gethostname(own.data(), own.size() - 1);
  std::vector<std::string> hosts;
  for (const std::string& machine : machines) {
    const std::string here = ServerAddress().host;
    const bool isKnown = machine == machines.back() && server.host != here;
    hosts.push_back(machine == own.data() ? here : isKnown ? server.host : machine);
  }
  return hosts;
}

}  // namespace zolt
