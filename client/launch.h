// What a program says to the server that it starts, which `--launcher` tells of a local socket: a code, then
// the words that it announces. The server, that is the last process of a grid, answers some of them.
//
// Settings come first and hold for all processes. The server starts when something is asked that needs it,
// and ends with the conversation unless it has been told to serve.
#pragma once

#include <cstdint>

#include "host/api/text.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

namespace launch {
inline constexpr std::int32_t journalLevel = 2;  // the highest so far
inline constexpr std::int32_t processCount = 4;
inline constexpr std::int32_t machines = 5;  // of all processes: their number, then a MachineName for each
inline constexpr std::int32_t messages = 6;  // each: its length, its level and the text; 0 ends them
inline constexpr std::int32_t load = 7;      // the saved table that `tableFile` names; answered by a status
inline constexpr std::int32_t keyFile = 8;   // of the table that `load` has made last, or else of the first
inline constexpr std::int32_t attach = 9;    // to a server that runs already
inline constexpr std::int32_t start =
    10;  // a status, then the number of processes and a KeyFileName for each
inline constexpr std::int32_t stop = 11;
inline constexpr std::int32_t folder = 12;  // of the files of keys, or a locale behind a "!"
inline constexpr std::int32_t mode = 13;
inline constexpr std::int32_t flags = 14;   // ServerHello::serverFlags
inline constexpr std::int32_t ports = 15;   // of all processes: to take or, in modes 1 and 2, to tell
inline constexpr std::int32_t action = 16;  // answered by a connection for it: see recv_fd
inline constexpr std::int32_t threads = 21;
inline constexpr std::int32_t where = 27;      // for tables that are loaded
inline constexpr std::int32_t serve = 31;      // from now on without the program
inline constexpr std::int32_t tableFile = 32;  // its path and name, and the number of their encoding
inline constexpr std::int32_t label = 34;
inline constexpr std::int32_t logFolder = 35;  // answered by a status
inline constexpr std::int32_t logSize = 36;    // bytes
inline constexpr std::int32_t oldLogs = 37;
inline constexpr std::int32_t port = 38;
inline constexpr std::int32_t access =
    42;  // as ServerOptions::access, but in decimal digits: 750; and another
inline constexpr std::int32_t maxConcurrent = 43;
inline constexpr std::int32_t hasTwinProcessors = 45;  // each core works for two threads
inline constexpr std::int32_t version = 46;
inline constexpr std::int32_t memoryPercents = 48;  // for rows that are added, and for streams
inline constexpr std::int32_t tableOptions = 49;    // of upload, for tables that are loaded
inline constexpr std::int32_t addresses = 50;       // MiB of virtual memory
inline constexpr std::int32_t children = 52;  // copies of each table in small servers beside the processes
inline constexpr std::int32_t leave = 10000;
}  // namespace launch

struct MachineName {
  char name[128];
  std::int32_t length;
};
static_assert(sizeof(MachineName) == 132);

struct KeyFileName {
  QJChar name[128];
  std::int32_t length;
};
static_assert(sizeof(KeyFileName) == 516);

}  // namespace zolt
#pragma GCC diagnostic pop
