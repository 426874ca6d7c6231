#include "client/conversation.h"

#include <poll.h>
#include <sys/socket.h>

#include <cstring>
#include <thread>
#include <vector>

namespace zolt {
namespace {

constexpr std::int32_t kSilent = 0;
constexpr std::int32_t kGone = -1;
constexpr std::size_t kPiece = std::size_t{64} << 10;  // bytes

void Say(QJSocket& channel, QJSocket& party) {
  std::vector<std::byte> piece(sizeof(std::int32_t) + kPiece);
  for (std::int32_t length = kPiece; length > 0;) {
    length = static_cast<std::int32_t>(party.Read(std::span(piece).subspan(sizeof length)).moved);
    const std::int32_t head = length > 0 ? length : HasLeft(party) ? kGone : kSilent;
    std::memcpy(piece.data(), &head, sizeof head);
    const std::size_t size = sizeof head + static_cast<std::size_t>(length);
    if (channel.WriteAll(std::span(piece).first(size)).status.Failed()) return party.Shutdown();
  }
}

bool Hear(QJSocket& channel, QJSocket& party) {
  std::vector<std::byte> piece(kPiece);
  for (;;) {
    std::int32_t length;
    if (channel.ReadExactly(std::as_writable_bytes(std::span(&length, 1))).status.Failed()) return false;
    if (length == kSilent) return (void)party.ShutdownWrite(), true;
    if (length == kGone) return party.Shutdown(), true;
    if (length < 0 || std::cmp_greater(length, kPiece)) return false;
    const std::span words = std::span(piece).first(static_cast<std::size_t>(length));
    if (channel.ReadExactly(words).status.Failed()) return false;
    (void)party.WriteAll(words);  // who has left needn't hear the rest
  }
}

}  // namespace

std::pair<std::unique_ptr<QJSocket>, std::unique_ptr<QJSocket>> MakeConnection() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return {};
  return {std::make_unique<QJSocket>(ends[0]), std::make_unique<QJSocket>(ends[1])};
}

bool HasLeft(const QJSocket& socket) {
  pollfd end{socket.Descriptor(), 0, 0};
  return poll(&end, 1, 0) > 0 && end.revents & (POLLHUP | POLLERR);
}

bool Converse(QJSocket& channel, QJSocket& party) {
  const std::jthread saying([&] { Say(channel, party); });
  const bool isThere = Hear(channel, party);
  if (!isThere) party.Shutdown();
  return isThere;
}

}  // namespace zolt
