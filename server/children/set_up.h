// What a child hears from the process that has started it, on its standard input, and answers on its standard
// output when it serves. The name of a locale follows the record, and in the answer a key the port for each
// right to the server: the length and text of the store's name, and the key. After that it writes a byte each
// second, as a sign that it lives. Another byte on the input is a farewell; an end without one means that the
// process has died. The environment holds what only some grids want.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/api/text.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

struct SetUpOfChild {
  std::int32_t sessionEncoding;
  std::int32_t defaultEncoding;
  std::array<std::byte, 8> signingKey;
  std::int32_t port;  // of the grid
  QJChar host[128];
  std::int32_t localeLength;  // characters
};
static_assert(sizeof(SetUpOfChild) == 536);
static_assert(offsetof(SetUpOfChild, port) == 16);

// A variable that is there when the log of the grid shows what clients have asked a child for.
inline constexpr const char* kTellsLog = "ZOLT_TELLS_LOG";

}  // namespace zolt
#pragma GCC diagnostic pop
