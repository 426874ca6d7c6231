// Version that servers and programs report.
#pragma once

#include <array>
#include <cstdint>

namespace zolt {

inline constexpr std::array<std::int32_t, 4> kServerVersion = {1, 0, 9, 13};

}  // namespace zolt
