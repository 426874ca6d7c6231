#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <string>

#include "host/api/sockets.h"
#include "host/extensions/sockets/deadline.h"
#include "host/extensions/sockets/ends.h"
#include "host/extensions/sockets/options.h"

namespace zolt {
namespace {

// Repeats `step`, a recv or send, until it has transferred something. `step` gets the flags for the call.
// Data that can be transferred without waiting is transferred even after the deadline, because a busy machine
// must not look like a silent peer.
template <typename Step>
Transfer MoveSome(int descriptor, short readiness, const Deadline& deadline, Step step) {
  const int flags = MSG_NOSIGNAL | (deadline.IsLimited() ? MSG_DONTWAIT : 0);
  for (;;) {
    const ssize_t moved = step(flags);
    if (moved >= 0) return {static_cast<std::size_t>(moved), {}};
    if (errno == EAGAIN && !WaitFor(descriptor, readiness, deadline)) return {0, QJ_E_WAIT_TIMEOUT};
    if (errno != EAGAIN && errno != EINTR) return {0, QJ_E_SERVICE_MISSING};
  }
}

Transfer Receive(int descriptor, std::span<std::byte> target, const Deadline& deadline) {
  return MoveSome(descriptor, POLLIN, deadline,
                  [&](int flags) { return recv(descriptor, target.data(), target.size(), flags); });
}

template <int kFlags>
Transfer Send(int descriptor, std::span<const std::byte> data, const Deadline& deadline) {
  return MoveSome(descriptor, POLLOUT, deadline,
                  [&](int flags) { return send(descriptor, data.data(), data.size(), flags | kFlags); });
}

// Repeats `step`, one of the above functions, until the whole span has been transferred.
template <typename Bytes, typename Step>
Transfer MoveAll(int descriptor, Bytes bytes, Milliseconds limit, Step step) {
  const Deadline deadline(limit);
  std::size_t moved = 0;
  while (moved < bytes.size()) {
    const Transfer next = step(descriptor, bytes.subspan(moved), deadline);
    moved += next.moved;
    if (next.status.Failed()) return {moved, next.status};
    if (next.moved == 0) return {moved, QJ_E_SERVICE_MISSING};
  }
  return {moved, {}};
}

int ConnectTo(const addrinfo& address, const Deadline& deadline) {
  const int mode = SOCK_CLOEXEC | (deadline.IsLimited() ? SOCK_NONBLOCK : 0);
  const int descriptor = socket(address.ai_family, address.ai_socktype | mode, 0);
  if (descriptor < 0) return -1;
  SendAtOnce(descriptor);
  int failure = connect(descriptor, address.ai_addr, address.ai_addrlen) == 0 ? 0 : errno;
  const bool goesOn = failure == EINPROGRESS || failure == EINTR;
  if (goesOn && WaitFor(descriptor, POLLOUT, deadline)) {
    socklen_t length = sizeof failure;
    getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &failure, &length);
  }
  int isNonBlocking = 0;
  const bool waits = !deadline.IsLimited() || ioctl(descriptor, FIONBIO, &isNonBlocking) == 0;
  if (failure == 0 && waits) return descriptor;
  close(descriptor);
  return -1;
}

// Numeric address of one end of a connection; `find` is getpeername or getsockname.
template <typename Find>
std::string AddressOf(Find find) {
  sockaddr_storage end{};
  socklen_t length = sizeof end;
  std::array<char, NI_MAXHOST> text{};
  auto* const address = reinterpret_cast<sockaddr*>(&end);
  if (!find(address, &length)) return "";
  if (end.ss_family == AF_UNIX) return "127.0.0.1";  // a process on this machine
  if (getnameinfo(address, length, text.data(), text.size(), nullptr, 0, NI_NUMERICHOST) != 0) return "";
  // IPv4 clients of a dual-stack listener have addresses such as ::ffff:1.2.3.4.
  constexpr std::string_view kMapped = "::ffff:";
  const std::string_view found(text.data());
  return std::string(found.starts_with(kMapped) ? found.substr(kMapped.size()) : found);
}

}  // namespace

std::unique_ptr<QJSocket> QJSocket::Connect(std::string_view host, std::uint16_t port, Milliseconds limit) {
  const Deadline deadline(limit);
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(std::string(host).c_str(), std::to_string(port).c_str(), &wanted, &found) != 0)
    return nullptr;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses(found, freeaddrinfo);
  for (const addrinfo* address = found; address != nullptr; address = address->ai_next) {
    if (const int connected = ConnectTo(*address, deadline); connected >= 0) {
      return std::make_unique<QJSocket>(connected);
    }
  }
  return nullptr;
}

QJSocket::QJSocket(int connected) : descriptor(connected) {}

QJSocket::~QJSocket() { close(descriptor); }

Transfer QJSocket::Read(std::span<std::byte> target, Milliseconds limit) {
  return Receive(descriptor, target, Deadline(limit));
}

std::size_t QJSocket::ReadAtOnce(std::span<std::byte> target) {
  const ssize_t moved = recv(descriptor, target.data(), target.size(), MSG_DONTWAIT);
  return static_cast<std::size_t>(std::max(moved, ssize_t{0}));
}

Transfer QJSocket::Write(std::span<const std::byte> data, Milliseconds limit) {
  return Send<0>(descriptor, data, Deadline(limit));
}

Transfer QJSocket::ReadExactly(std::span<std::byte> target, Milliseconds limit) {
  return MoveAll(descriptor, target, limit, Receive);
}

Transfer QJSocket::WriteAll(std::span<const std::byte> data, Milliseconds limit) {
  return MoveAll(descriptor, data, limit, Send<0>);
}

Transfer QJSocket::WriteLast(std::span<const std::byte> data, Milliseconds limit) {
  const Transfer transfer = MoveAll(descriptor, data, limit, Send<MSG_MORE>);
  // Fails if the peer has gone, which may have received everything.
  if (transfer.status.Ok()) (void)ShutdownWrite();
  return transfer;
}

bool QJSocket::WaitReadable(Milliseconds limit) const { return WaitFor(descriptor, POLLIN, Deadline(limit)); }

bool QJSocket::PeerHasClosed() const {
  pollfd entry{descriptor, POLLRDHUP, 0};
  return poll(&entry, 1, 0) > 0;
}

std::size_t QJSocket::BytesAvailable() const {
  int available = 0;
  return ioctl(descriptor, FIONREAD, &available) == 0 ? static_cast<std::size_t>(available) : 0;
}

Status QJSocket::ShutdownWrite() {
  return shutdown(descriptor, SHUT_WR) == 0 ? Status() : QJ_E_SERVICE_MISSING;
}

void QJSocket::Shutdown() { shutdown(descriptor, SHUT_RDWR); }

void QJSocket::KeepAlive() {
  SetOption(descriptor, SOL_SOCKET, SO_KEEPALIVE, 1);
  // Detects a dead machine after a few minutes instead of the default of two hours.
  SetOption(descriptor, IPPROTO_TCP, TCP_KEEPINTVL, 30);
  SetOption(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, 30);
}

std::string QJSocket::PeerAddress() const {
  return AddressOf(
      [this](sockaddr* address, socklen_t* length) { return getpeername(descriptor, address, length) == 0; });
}

bool QJSocket::IsOfThisMachine() const {
  constexpr std::array<std::uint8_t, 13> kLoopback = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 127};
  const auto peer = EndpointOf(getpeername, descriptor).address;
  const bool isLoopback = std::equal(kLoopback.begin(), kLoopback.end(), peer.begin());
  return isLoopback || peer == EndpointOf(getsockname, descriptor).address;
}

}  // namespace zolt
