// Framing of messages in an Arrow stream.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zolt {

// Precedes every message; a length of 0 ends the stream.
struct MessagePrefix {
  static constexpr std::uint32_t kMark = 0xFFFFFFFF;

  std::uint32_t mark = kMark;
  std::int32_t length;  // length of the message without its body, a multiple of 8
};

// All parts of a stream begin at a multiple of 8.
constexpr std::size_t Padded(std::size_t bytes) { return (bytes + 7) / 8 * 8; }

}  // namespace zolt
