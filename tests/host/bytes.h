#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace zolt {

inline std::span<const std::byte> Bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

}  // namespace zolt
