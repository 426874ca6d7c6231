// Protocol between a process and its replica. The replica reads this record and the name of the locale from
// its standard input, and replies on its standard output when it is ready: with its port and, for each right
// to the server, the length and text of the key file's name and the key. After that it writes a byte each
// second as a sign of life. A further byte on the input tells it to end; the end of the input without it
// means that the process has died. Optional settings are passed in the environment.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/api/text.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

struct ReplicaSetUp {
  std::int32_t sessionEncoding;
  std::int32_t defaultEncoding;
  std::array<std::byte, 8> signingKey;
  std::int32_t port;  // of the grid
  QJChar host[128];
  std::int32_t localeLength;  // characters
};
static_assert(sizeof(ReplicaSetUp) == 536);
static_assert(offsetof(ReplicaSetUp, port) == 16);

// Set if the grid's log shows the parameters of requests that a replica has answered.
inline constexpr const char* kReportsLog = "ZOLT_TELLS_LOG";
// ServerOptions::levelLimits of the grid.
inline constexpr const char* kLevelLimit = "ZOLT_LEVEL_LIMIT";
inline constexpr const char* kLevelBins = "ZOLT_LEVEL_BINS";

}  // namespace zolt
#pragma GCC diagnostic pop
