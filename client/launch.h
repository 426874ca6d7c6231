// Commands for a server that a program launches for itself. They are sent over a Unix socket, whose path is
// the value of `--launcher`: a code, followed by its arguments. The server, or the coordinator of a grid,
// replies to some of them.
//
// Settings must come first and apply to all processes. The server starts with the first command that needs
// it, and ends when the socket is closed, unless it has received `serve`.
#pragma once

#include <cstdint>

#include "host/api/text.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

namespace launch {
inline constexpr std::int32_t journalLevel = 2;  // returns the highest level so far
inline constexpr std::int32_t processCount = 4;
inline constexpr std::int32_t machines = 5;  // returns the number of processes, then a MachineName for each
inline constexpr std::int32_t messages = 6;  // for each message its length, level and text; 0 at the end
inline constexpr std::int32_t load = 7;      // in modes 2 and 3: loads `tableFile`; returns a status
// Key file of the table that `load` created last, or of the first one.
inline constexpr std::int32_t keyFile = 8;
inline constexpr std::int32_t attach = 9;  // connects to a running server
// Returns a status, the number of processes and a KeyFileName for each.
inline constexpr std::int32_t start = 10;
inline constexpr std::int32_t stop = 11;
inline constexpr std::int32_t folder = 12;  // folder of key files, or a locale after "!"
inline constexpr std::int32_t mode = 13;
inline constexpr std::int32_t flags = 14;   // ServerHello::serverFlags, beside the server's options
inline constexpr std::int32_t ports = 15;   // ports of all processes: to use or, in modes 1 and 2, to return
inline constexpr std::int32_t action = 16;  // returns a connection for a request, see recv_fd
inline constexpr std::int32_t threads = 21;
inline constexpr std::int32_t end = 26;    // of a grid: ServerOptions::idleTime, then lifetime
inline constexpr std::int32_t where = 27;  // condition for tables that are loaded
inline constexpr std::int32_t serve = 31;  // continues after the program has ended
// Path of a saved table, its name on the server, by default that of the file, and an ignored number.
inline constexpr std::int32_t tableFile = 32;
inline constexpr std::int32_t levelLimits = 33;  // ServerOptions::levelLimits
inline constexpr std::int32_t label = 34;
inline constexpr std::int32_t logFolder = 35;  // returns a status
inline constexpr std::int32_t logSize = 36;    // bytes
inline constexpr std::int32_t oldLogs = 37;
inline constexpr std::int32_t port = 38;
inline constexpr std::int32_t signingKey = 39;
// ServerOptions::access, and the same for tables that are loaded, but in decimal digits: 750.
inline constexpr std::int32_t access = 42;
inline constexpr std::int32_t maxConcurrent = 43;
inline constexpr std::int32_t logForm = 44;            // these flags:
inline constexpr std::uint32_t commonLog = 0x100000;   // ActionLogOptions::Form::Common
inline constexpr std::uint32_t windowsLog = 0x80000;   // in Windows-1252 instead of UTF-8
inline constexpr std::int32_t hasTwinProcessors = 45;  // cores have two hardware threads
inline constexpr std::int32_t version = 46;
inline constexpr std::int32_t memoryPercents = 48;  // for added rows, and for streams
inline constexpr std::int32_t tableOptions = 49;  // for tables that are loaded: upload::compress, ownersOnly
inline constexpr std::uint32_t ownersOnly = 0x4000000;  // regardless of `access`
inline constexpr std::int32_t addresses = 50;           // limit of virtual memory in MiB
inline constexpr std::int32_t password = 51;            // kind and password of `tableFile`, as FileKeyHead
inline constexpr std::int32_t replicaCount = 52;        // number of read replicas
inline constexpr std::int32_t leave = 10000;
}  // namespace launch

// Host name of the machine of a process, in the reply to `machines`.
struct MachineName {
  char name[128];
  std::int32_t length;
};
static_assert(sizeof(MachineName) == 132);

// Path of a process's key file, with which clients authenticate, in the reply to `start`. Only the
// coordinator has one; the others are empty.
struct KeyFileName {
  QJChar name[128];
  std::int32_t length;
};
static_assert(sizeof(KeyFileName) == 516);

}  // namespace zolt
#pragma GCC diagnostic pop
