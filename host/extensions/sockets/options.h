// Socket options.
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace zolt {

inline void SetOption(int descriptor, int level, int option, int value) {
  // Options that a type of socket doesn't support aren't needed there.
  (void)setsockopt(descriptor, level, option, &value, sizeof value);
}

// Disables Nagle's algorithm, because requests and replies are written as whole messages. Accepted sockets
// inherit the option from the listener.
inline void SendAtOnce(int descriptor) { SetOption(descriptor, IPPROTO_TCP, TCP_NODELAY, 1); }

}  // namespace zolt
