// Copies values whose length isn't known at compile time, in most cases without a function call.
#pragma once

#include <cstddef>
#include <cstring>
#include <type_traits>

namespace zolt {

// Copies the first and last bytes, which may overlap.
inline void CopyShort(char* to, const char* from, std::size_t length) {
  if (length < 4 || length > 16) return void(std::memcpy(to, from, length));
  const auto copyEnds = [=](auto bytes) {
    std::memcpy(to, from, bytes);
    std::memcpy(to + length - bytes, from + length - bytes, bytes);
  };
  length < 8 ? copyEnds(std::integral_constant<std::size_t, 4>())
             : copyEnds(std::integral_constant<std::size_t, 8>());
}

}  // namespace zolt
