#pragma once

#include <cstdint>

namespace zolt {

// Where servers listen and clients look for them when nobody says anything else.
inline constexpr std::uint16_t kUsualPort = 7000;

}  // namespace zolt
