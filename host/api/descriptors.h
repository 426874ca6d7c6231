// Open files on their way from one process of a machine to another, over a socket that has a path.
//
// One side waits for the other and takes what that sends:
//
//   const Descriptor listener = fd_server_setup(path);  // the other side is told the path
//   const Descriptor sender = fd_server_accept(listener);
//   while (Descriptor file = recv_fd(sender)) ...
//
// All that fails gives an empty descriptor.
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

// Everybody may connect who knows the path. With `inMessages`, on both sides, words come together that were
// written together; who waits for some isn't woken by those who read what he has written.
Descriptor fd_server_setup(const std::string& path, bool inMessages = false);
Descriptor fd_server_accept(const Descriptor& listener);
Descriptor recv_fd(const Descriptor& sender);  // empty after the last one

Descriptor fd_client_connect(const std::string& path, bool inMessages = false);
bool send_fd(const Descriptor& receiver, const Descriptor& file);

// A connection together with words, up to kMostBeside bytes of them.
inline constexpr std::size_t kMostBeside = 16 * 1024;
bool SendBeside(const QJSocket& receiver, const QJSocket& connection, std::span<const std::byte> words);
std::unique_ptr<QJSocket> ReceiveBeside(const QJSocket& sender, std::vector<std::byte>& words);

// The same connection, for words.
std::unique_ptr<QJSocket> SpeakOver(const Descriptor& connection);

// The user for whom the other side runs; -1 when the system doesn't tell, as of processes on other machines.
uid_t UserBehind(const Descriptor& connection);
uid_t UserBehind(const QJSocket& connection);

}  // namespace zolt
