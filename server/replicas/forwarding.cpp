#include "server/replicas/forwarding.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <optional>
#include <string>
#include <utility>

#include "host/api/descriptors.h"
#include "request/request_state.h"
#include "server/replicas/set_up.h"

namespace zolt {
namespace {

// An abstract socket name: there is no file that would remain if the replica is killed.
std::string SocketNameOf(std::uint16_t port) { return '\0' + ("zolt child " + std::to_string(port)); }

// Fields of the log record for a request that a replica has answered.
constexpr Text ZoltLogRecord::*kLogFields[] = {&ZoltLogRecord::varNames, &ZoltLogRecord::formatNames,
                                               &ZoltLogRecord::received, &ZoltLogRecord::executed,
                                               &ZoltLogRecord::event};
constexpr std::size_t kErrorMessage = std::size(kLogFields);  // last element: the error message
using LogTexts = std::array<Text, kErrorMessage + 1>;

thread_local LogTexts lastLogTexts;  // in a replica: of the last request of this thread

void StoreLogTexts(const RequestContext& ccx, Status status) {
  for (std::size_t i = 0; i < kErrorMessage; ++i) lastLogTexts[i] = ccx.logRecord.*kLogFields[i];
  const std::vector<JournalLine> lines = ccx.journal->Lines();
  lastLogTexts[kErrorMessage] = status.Ok() || lines.empty() ? Text() : lines.front().text;
}

void RestoreLogTexts(RequestContext& ccx, const LogTexts& logTexts) {
  for (std::size_t i = 0; i < kErrorMessage; ++i) ccx.logRecord.*kLogFields[i] = logTexts[i];
  if (!logTexts[kErrorMessage].empty()) ccx.journal->Message(StatusLevel::Error, logTexts[kErrorMessage]);
}

// Result that the replica sends when it has finished with a client.
struct Report {
  ForwardingResult outcome;
  std::uint32_t status;                                  // of the request
  std::uint32_t lengths[std::tuple_size_v<LogTexts>]{};  // characters of the log texts, which follow
};

// Sends the report and the log texts. They must fit into one message of the channel; those that don't fit are
// omitted. If the replica refuses the request, the grid writes its own log.
void SendReport(QJSocket& grid, Report report) {
  const LogTexts logTexts = std::exchange(lastLogTexts, {});
  Text texts;
  for (std::size_t i = 0; i < logTexts.size() && report.outcome != ForwardingResult::Refused; ++i) {
    if ((texts.size() + logTexts[i].size()) * sizeof(QJChar) > kMaxAttachedBytes) continue;
    report.lengths[i] = static_cast<std::uint32_t>(logTexts[i].size());
    texts += logTexts[i];
  }
  (void)grid.WriteAll(std::as_bytes(std::span(&report, 1)));
  if (!texts.empty()) (void)grid.WriteAll(std::as_bytes(std::span(texts)));
}

// A single message, as the grid expects.
void SendRequest(QJSocket& grid, std::span<const std::byte> request) {
  if (request.size() > kMaxAttachedBytes) return;
  const Report report{ForwardingResult::Asked, 0};
  std::vector<std::byte> message(sizeof report + request.size());
  std::memcpy(message.data(), &report, sizeof report);
  std::ranges::copy(request, message.begin() + sizeof report);
  (void)grid.WriteAll(message);
}

std::optional<Report> ReceiveReport(QJSocket& replica, RequestContext& ccx, std::vector<std::byte>& request) {
  Report report;
  std::byte room[sizeof report + kMaxAttachedBytes];
  do {
    const std::size_t length = replica.Read(room).moved;
    if (length < sizeof report) return {};
    std::memcpy(&report, room, sizeof report);
    if (report.outcome == ForwardingResult::Asked) request.assign(room + sizeof report, room + length);
  } while (report.outcome == ForwardingResult::Asked);
  std::size_t length = 0;
  for (const std::uint32_t each : report.lengths) length += each;
  if (length == 0) return report;
  if (length * sizeof(QJChar) > kMaxAttachedBytes) return {};
  Text texts(length, QJChar());
  if (replica.ReadExactly(std::as_writable_bytes(std::span(texts))).status.Failed()) return {};
  LogTexts logTexts;
  std::size_t first = 0;
  for (std::size_t i = 0; i < logTexts.size(); ++i) {
    logTexts[i] = texts.substr(first, report.lengths[i]);
    first += report.lengths[i];
  }
  RestoreLogTexts(ccx, logTexts);
  return report;
}

// Number of bytes that were sent and received over a connection by all processes that share it.
struct TrafficCount {
  std::uint64_t sent, received;
};

// Returns nothing if the system doesn't support it.
std::optional<TrafficCount> CountTraffic(const QJSocket& connection) {
  tcp_info info{};
  socklen_t length = sizeof info;
  if (getsockopt(connection.Descriptor(), IPPROTO_TCP, TCP_INFO, &info, &length) != 0) return {};
  return TrafficCount{info.tcpi_bytes_sent + info.tcpi_notsent_bytes, info.tcpi_bytes_received};
}

}  // namespace

ForwardingResult ForwardToReplica(RequestContext& ccx, std::uint16_t port, const QJSocket& client,
                                  std::span<const std::byte> received, std::vector<std::byte>& request,
                                  Status& status) {
  if (received.size() > kMaxAttachedBytes || ccx.client.Flush().Failed()) return ForwardingResult::Nowhere;
  const std::optional<TrafficCount> before = CountTraffic(client);
  if (!before) return ForwardingResult::Nowhere;
  ReplicaChannels& channels = ccx.instance.Data<ReplicaChannels>();
  std::unique_ptr<QJSocket> channel = channels.Take(port);
  if (!channel) return ForwardingResult::Nowhere;
  std::optional<Report> report;
  {
    const std::stop_callback hangUp(ccx.client.Over(), [&channel] { channel->Shutdown(); });
    if (SendConnection(*channel, client, received)) report = ReceiveReport(*channel, ccx, request);
  }
  if (report) {
    request.clear();
    channels.Keep(port, std::move(channel));
    status = Status(report->status);
    return report->outcome;
  }
  const std::size_t unread = client.BytesAvailable();
  const TrafficCount after = CountTraffic(client).value_or(*before);
  constexpr std::size_t kEndOfData = 1;  // the end of the client's data counts as a byte
  constexpr std::size_t kContinue = sizeof(std::int32_t);
  const std::uint64_t sent = after.sent - before->sent;
  if (sent > kContinue) return ForwardingResult::Answered;
  if (after.received > received.size() + request.size() + unread + kEndOfData)
    return ForwardingResult::Broken;
  MutableStateOf(ccx).mayContinue = sent > 0;
  return ForwardingResult::Lost;
}

bool IsLocalClient(const QJSocket& client) {
  int domain = 0;
  socklen_t length = sizeof domain;
  return getsockopt(client.Descriptor(), SOL_SOCKET, SO_DOMAIN, &domain, &length) == 0 && domain == AF_UNIX;
}

void ReplicaChannels::Housekeep() {
  const std::lock_guard guard(lock);
  for (auto& [port, idle] : all) {
    idle.channels.erase(idle.channels.begin(),
                        idle.channels.begin() + static_cast<std::ptrdiff_t>(idle.unused));
    idle.unused = idle.channels.size();
  }
}

std::unique_ptr<QJSocket> ReplicaChannels::Take(std::uint16_t port) {
  {
    const std::lock_guard guard(lock);
    Idle& idle = all[port];
    if (!idle.channels.empty()) {
      std::unique_ptr<QJSocket> channel = std::move(idle.channels.back());
      idle.channels.pop_back();
      idle.unused = std::min(idle.unused, idle.channels.size());
      return channel;
    }
  }
  const Descriptor channel = fd_client_connect(SocketNameOf(port), true);
  // Other users may have taken the name.
  return channel && PeerUser(channel) == geteuid() ? SocketOf(channel) : nullptr;
}

void ReplicaChannels::Keep(std::uint16_t port, std::unique_ptr<QJSocket> channel) {
  const std::lock_guard guard(lock);
  all[port].channels.push_back(std::move(channel));
}

ForwardedClients::ForwardedClients(InstanceState& instance)
    : server(instance),
      listener(fd_server_setup(SocketNameOf(instance.port), true)),
      end(instance.end.reading.get_token(), [this] { ::shutdown(listener.Number(), SHUT_RDWR); }) {
  if (!std::getenv(kReportsLog)) return;
  instance.log = StoreLogTexts;
}

std::shared_ptr<QJSocket> ForwardedClients::NextChannel() const {
  const Descriptor channel = fd_server_accept(listener);
  return channel && PeerUser(channel) == geteuid() ? SocketOf(channel) : nullptr;
}

void ForwardedClients::ServeAll(QJSocket& channel, const Serve& serve) const {
  const std::stop_callback last(server.end.reading.get_token(), [&channel] { channel.Shutdown(); });
  std::vector<std::byte> received;
  while (std::shared_ptr<QJSocket> clientSocket = ReceiveConnection(channel, received)) {
    const int connection = clientSocket->Descriptor();
    const std::stop_callback hangUp(server.end.writing.get_token(),
                                    [connection] { ::shutdown(connection, SHUT_RDWR); });
    ForwardingResult outcome = ForwardingResult::Refused;
    const Status status = serve(std::move(received), [&](ClientLink& client) {
      client.Connect(clientSocket);
      client.OnRequestComplete(
          [&channel](std::span<const std::byte> request) { SendRequest(channel, request); });
      outcome = ForwardingResult::Answered;
    });
    // A client whose request was refused may still be sending.
    if (outcome == ForwardingResult::Answered && status.Ok()) outcome = ForwardingResult::Ended;
    SendReport(channel, {outcome, status.Code()});
  }
}

}  // namespace zolt
