// Addresses of both ends of a connection.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <cstdint>
#include <cstring>

namespace zolt {

// One end of a connection. IPv4 addresses are mapped to IPv6. All zeros for a local socket.
struct Endpoint {
  std::array<std::uint8_t, 16> address{};
  std::uint16_t port = 0;  // in network byte order
};

// `find` is getsockname or getpeername.
template <typename Find>
Endpoint EndpointOf(Find find, int descriptor) {
  Endpoint end;
  sockaddr_storage found{};
  socklen_t length = sizeof found;
  if (find(descriptor, reinterpret_cast<sockaddr*>(&found), &length) != 0) return end;
  if (found.ss_family == AF_INET6) {
    const auto& its = reinterpret_cast<const sockaddr_in6&>(found);
    std::memcpy(&end.address, &its.sin6_addr, sizeof end.address);
    end.port = its.sin6_port;
  } else if (found.ss_family == AF_INET) {
    const auto& its = reinterpret_cast<const sockaddr_in&>(found);
    end.address[10] = end.address[11] = 0xFF;
    std::memcpy(&end.address[12], &its.sin_addr, sizeof its.sin_addr);
    end.port = its.sin_port;
  }
  return end;
}

}  // namespace zolt
