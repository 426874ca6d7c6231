#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "host/api/sockets.h"
#include "host/extensions/sockets/deadline.h"
#include "host/extensions/sockets/options.h"

namespace zolt {
namespace {

constexpr int kBacklog = 4096;
constexpr Milliseconds kPause{20};  // delay after running out of file descriptors

union Address {
  sockaddr any;
  sockaddr_in v4;
  sockaddr_in6 v6;
};

int OpenSocket(int family) {
  const int descriptor = socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  SetOption(descriptor, SOL_SOCKET, SO_REUSEADDR, 1);
  if (family == AF_INET6) SetOption(descriptor, IPPROTO_IPV6, IPV6_V6ONLY, 0);
  SendAtOnce(descriptor);
  return descriptor;
}

Address AddressOf(int family, std::uint16_t port, QJListener::Reach reach) {
  Address address{};
  if (family == AF_INET6) {
    address.v6.sin6_family = AF_INET6;
    address.v6.sin6_port = htons(port);
    return address;
  }
  address.v4.sin_family = AF_INET;
  address.v4.sin_port = htons(port);
  address.v4.sin_addr.s_addr = htonl(reach == QJListener::Reach::ThisHost ? INADDR_LOOPBACK : INADDR_ANY);
  return address;
}

Status ListenOn(int family, std::uint16_t port, QJListener::Reach reach,
                std::unique_ptr<QJListener>& listener) {
  const int descriptor = OpenSocket(family);
  if (descriptor < 0) return QJ_E_SERVICE_MISSING;
  auto opened = std::make_unique<QJListener>(descriptor);
  const Address address = AddressOf(family, port, reach);
  const socklen_t length = family == AF_INET6 ? sizeof address.v6 : sizeof address.v4;
  if (bind(descriptor, &address.any, length) != 0 || listen(descriptor, kBacklog) != 0) {
    return errno == EADDRINUSE ? QJ_E_PORT_IN_USE : QJ_E_SERVICE_MISSING;
  }
  listener = std::move(opened);
  return {};
}

}  // namespace

Status QJListener::Listen(std::uint16_t port, Reach reach, std::unique_ptr<QJListener>& listener) {
  if (reach == Reach::Everywhere) {
    // One socket serves IPv4 and IPv6. Machines without IPv6 refuse it with another status than "in use".
    const Status status = ListenOn(AF_INET6, port, reach, listener);
    if (status != QJ_E_SERVICE_MISSING) return status;
  }
  return ListenOn(AF_INET, port, reach, listener);
}

QJListener::~QJListener() { close(descriptor); }

std::uint16_t QJListener::Port() const {
  Address address{};
  socklen_t length = sizeof address;
  if (getsockname(descriptor, &address.any, &length) != 0) return 0;
  return ntohs(address.any.sa_family == AF_INET6 ? address.v6.sin6_port : address.v4.sin_port);
}

std::unique_ptr<QJSocket> QJListener::Accept(Milliseconds limit) {
  const Deadline deadline(limit);
  for (;;) {
    const int connected = accept4(descriptor, nullptr, nullptr, SOCK_CLOEXEC);
    if (connected >= 0) return std::make_unique<QJSocket>(connected);
    switch (errno) {
      case EAGAIN:
        if (!WaitFor(descriptor, POLLIN, deadline)) return nullptr;
        break;
      case EINVAL:  // shut down
      case EBADF: return nullptr;
      case EMFILE:
      case ENFILE:
      case ENOBUFS:
      case ENOMEM: std::this_thread::sleep_for(kPause); return nullptr;
      default: break;  // the client has disconnected already
    }
  }
}

void QJListener::Shutdown() { shutdown(descriptor, SHUT_RDWR); }

}  // namespace zolt
