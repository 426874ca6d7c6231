#include "server/children/passing.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <string>

#include "host/api/descriptors.h"

namespace zolt {
namespace {

enum class Word : std::uint8_t { Refused = 1, Begun, Answered };

// No file: nobody has to remove it when the child was killed.
std::string NameOfChild(std::uint16_t port) { return '\0' + ("zolt child " + std::to_string(port)); }

std::optional<Word> Hear(QJSocket& child) {
  Word word;
  const bool isHeard = child.ReadExactly(std::as_writable_bytes(std::span(&word, 1))).status.Ok();
  return isHeard ? std::optional(word) : std::nullopt;
}

// Bytes, by all who share the connection; -1 where the system doesn't tell.
std::int64_t SentOver(const QJSocket& connection) {
  tcp_info info{};
  socklen_t length = sizeof info;
  const bool isKnown = getsockopt(connection.Descriptor(), IPPROTO_TCP, TCP_INFO, &info, &length) == 0;
  return isKnown ? static_cast<std::int64_t>(info.tcpi_bytes_sent) : -1;
}

}  // namespace

Passed PassToChild(RequestContext& ccx, std::uint16_t port, const QJSocket& client,
                   std::span<const std::byte> said) {
  if (said.size() > kMostBeside || ccx.client.Flush().Failed()) return Passed::Nowhere;
  WaysToChildren& ways = ccx.instance.Kept<WaysToChildren>();
  std::unique_ptr<QJSocket> way = ways.Take(port);
  if (!way) return Passed::Nowhere;
  const std::int64_t sent = SentOver(client);
  std::optional<Word> first, last;
  {
    const std::stop_callback hangUp(ccx.client.Over(), [&way] { way->Shutdown(); });
    if (SendBeside(*way, client, said)) first = last = Hear(*way);
    if (first == Word::Begun) last = Hear(*way);
  }
  if (last) ways.Keep(port, std::move(way));
  if (last == Word::Answered) return Passed::Answered;
  if (first != Word::Begun) return last ? Passed::Refused : Passed::Lost;
  const bool hasHeardMore = sent < 0 || SentOver(client) > sent + std::int64_t{sizeof(std::int32_t)};
  return hasHeardMore ? Passed::Answered : Passed::Broken;
}

void WaysToChildren::Housekeep() {
  const std::lock_guard guard(lock);
  for (auto& [port, idle] : all) {
    idle.ways.erase(idle.ways.begin(), idle.ways.begin() + static_cast<std::ptrdiff_t>(idle.unused));
    idle.unused = idle.ways.size();
  }
}

std::unique_ptr<QJSocket> WaysToChildren::Take(std::uint16_t port) {
  {
    const std::lock_guard guard(lock);
    Idle& idle = all[port];
    if (!idle.ways.empty()) {
      std::unique_ptr<QJSocket> way = std::move(idle.ways.back());
      idle.ways.pop_back();
      idle.unused = std::min(idle.unused, idle.ways.size());
      return way;
    }
  }
  const Descriptor way = fd_client_connect(NameOfChild(port));
  return way && UserBehind(way) == geteuid() ? SpeakOver(way) : nullptr;  // anybody may take a name
}

void WaysToChildren::Keep(std::uint16_t port, std::unique_ptr<QJSocket> way) {
  const std::lock_guard guard(lock);
  all[port].ways.push_back(std::move(way));
}

VisitorsOfGrid::VisitorsOfGrid(InstanceState& instance)
    : server(instance),
      listener(fd_server_setup(NameOfChild(instance.port))),
      end(instance.end.reading.get_token(), [this] { ::shutdown(listener.Number(), SHUT_RDWR); }) {}

std::shared_ptr<QJSocket> VisitorsOfGrid::NextWay() const {
  const Descriptor way = fd_server_accept(listener);
  return way && UserBehind(way) == geteuid() ? SpeakOver(way) : nullptr;
}

void VisitorsOfGrid::ServeAll(QJSocket& way, const Serve& serve) const {
  const auto tell = [&way](Word word) { (void)way.WriteAll(std::as_bytes(std::span(&word, 1))); };
  const std::stop_callback last(server.end.reading.get_token(), [&way] { way.Shutdown(); });
  std::vector<std::byte> said;
  while (std::shared_ptr<QJSocket> visitor = ReceiveBeside(way, said)) {
    const int connection = visitor->Descriptor();
    const std::stop_callback hangUp(server.end.writing.get_token(),
                                    [connection] { ::shutdown(connection, SHUT_RDWR); });
    Word outcome = Word::Refused;
    serve(std::move(said), [&](ClientLink& client) {
      tell(Word::Begun);
      client.Connect(visitor);
      outcome = Word::Answered;
    });
    tell(outcome);
  }
}

}  // namespace zolt
