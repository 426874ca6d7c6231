// Passes open files between processes of a machine, over a local socket with a path.
//
// One side waits for the other and receives the files:
//
//   const Descriptor listener = fd_server_setup(path);  // the other side gets the path
//   const Descriptor sender = fd_server_accept(listener);
//   while (Descriptor file = recv_fd(sender)) ...
//
// All functions return an empty descriptor after a failure.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "host/api/folder.h"
#include "host/api/sockets.h"

namespace zolt {

// Every process that knows the path can connect. If both sides set `inMessages`, message boundaries are
// preserved, and a thread that waits for data isn't woken when the peer reads.
Descriptor fd_server_setup(const std::string& path, bool inMessages = false);
Descriptor fd_server_accept(const Descriptor& listener);
Descriptor recv_fd(const Descriptor& sender);  // empty after the last one

Descriptor fd_client_connect(const std::string& path, bool inMessages = false);
bool send_fd(const Descriptor& receiver, const Descriptor& file);

// Send a connection together with up to kMaxAttachedBytes bytes of data.
inline constexpr std::size_t kMaxAttachedBytes = 16 * 1024;
bool SendConnection(const QJSocket& receiver, const QJSocket& connection, std::span<const std::byte> data);
std::unique_ptr<QJSocket> ReceiveConnection(const QJSocket& sender, std::vector<std::byte>& data);

// The same connection as a socket for data.
std::unique_ptr<QJSocket> SocketOf(const Descriptor& connection);

// User of the peer process; -1 if the system doesn't know it, for example for processes on other machines.
uid_t PeerUser(const Descriptor& connection);
uid_t PeerUser(const QJSocket& connection);

}  // namespace zolt
