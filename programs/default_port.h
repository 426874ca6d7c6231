#pragma once

#include <cstdint>

namespace zolt {

// Default port of servers and clients.
inline constexpr std::uint16_t kDefaultPort = 7000;

}  // namespace zolt
