// What is set on a socket for as long as it lives.
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace zolt {

inline void SetOption(int descriptor, int level, int option, int value) {
  // An option that this kind of socket lacks is none that it needs.
  (void)setsockopt(descriptor, level, option, &value, sizeof value);
}

// Requests and replies are written in whole messages: holding back a short one only delays it. Clients'
// sockets inherit it from the one that listens.
inline void SendAtOnce(int descriptor) { SetOption(descriptor, IPPROTO_TCP, TCP_NODELAY, 1); }

}  // namespace zolt
