// Elements of all records that are sent over connections, and the first record that the server sends. Numbers
// have the byte order of the machine, and text fields of fixed size may lack the final NUL. Gaps between
// fields have names, because unnamed padding would reveal memory of the sender. -Wpadded checks that.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <ranges>
#include <string_view>
#include <type_traits>

#include "host/api/text.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

struct QJPLIM_ACTION;  // the header of a request: see request/wire.h

// Types that are sent as they are in memory. Views are excluded, as they would send an address instead of
// their data.
template <typename Record>
concept WireRecord = std::is_trivially_copyable_v<Record> && !std::ranges::view<Record>;

// A field in which the sender has an address of its own. It is useless for the receiver and therefore can't
// be read.
class Slot {
  [[maybe_unused]] std::uint64_t address = 0;
};

// The text of a field up to its first NUL, if any.
template <typename Character, std::size_t capacity>
std::basic_string_view<Character> FieldText(const Character (&field)[capacity]) {
  const Character* end = std::find(field, field + capacity, Character());
  return {field, static_cast<std::size_t>(end - field)};
}

// Copies a text to a cleared field, truncated to its capacity, and returns the length.
template <typename Character, std::size_t capacity>
std::int32_t FillField(Character (&field)[capacity],
                       std::type_identity_t<std::basic_string_view<Character>> text) {
  const std::size_t length = std::min(text.size(), capacity);
  std::copy_n(text.begin(), length, field);
  return static_cast<std::int32_t>(length);
}

// How a machine represents numbers and texts. All zero: in the same way as the reader.
struct RepresentationDescriptor {
  enum ByteOrder : std::uint8_t { kSame, kLittleEndian, kBigEndian };

  std::uint8_t byteOrder;
  std::uint8_t reserved1[16];
  std::uint8_t encoding[2];  // high byte first
  std::uint8_t reserved2[5];
};
static_assert(sizeof(RepresentationDescriptor) == 24);

// The first record on every connection, sent by the server.
struct ServerHello {
  static constexpr std::uint32_t kLogs = 0x8000000;
  static constexpr std::uint32_t kKeepsLog = 0x10000000;  // also after the server has ended
  static constexpr std::uint32_t kPinsThreads = 0x40000000;
  static constexpr std::uint32_t kServed = 0x80000000;  // a request thread serves the connection

  std::int32_t version = 13;
  RepresentationDescriptor representation{};
  std::uint32_t serverFlags = 0;
};
static_assert(sizeof(ServerHello) == 32);
static_assert(offsetof(ServerHello, serverFlags) == 28);

}  // namespace zolt
#pragma GCC diagnostic pop
