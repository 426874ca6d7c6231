// Serialization of groups for other processes: plain values without padding.
#pragma once

#include <cstddef>
#include <cstring>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "host/api/interruption.h"

namespace zolt {

// Append values. A vector is preceded by its size.
inline void AppendBytes(std::vector<std::byte>& bytes, std::span<const std::byte> added) {
  CheckCapacity(bytes, bytes.size() + added.size());
  bytes.insert(bytes.end(), added.begin(), added.end());
}
// Writes no length, so the reader must know it. A string literal would choose the template below
// instead and include its terminating zero.
inline void Append(std::vector<std::byte>& bytes, std::string_view text) {
  AppendBytes(bytes, std::as_bytes(std::span(text)));
}
template <typename Value>
requires std::is_trivially_copyable_v<Value>
void Append(std::vector<std::byte>& bytes, const Value& value) {
  AppendBytes(bytes, std::as_bytes(std::span(&value, 1)));
}

template <typename Value, typename Allocator>
requires std::is_trivially_copyable_v<Value>
void Append(std::vector<std::byte>& bytes, const std::vector<Value, Allocator>& values) {
  // Counts elements, not bytes: three 32-bit values take 8 + 12 bytes.
  Append(bytes, std::uint64_t{values.size()});
  AppendBytes(bytes, std::as_bytes(std::span(values)));
}

// Remove values from the front. Return an empty span or false if there are too few bytes.
inline std::span<const std::byte> TakeBytes(std::span<const std::byte>& bytes, std::size_t count) {
  // Leaves `bytes` unchanged if there are too few. As a count of 0 also returns an empty span,
  // callers compare the size with the count to detect failure.
  if (bytes.size() < count) return {};
  const auto taken = bytes.first(count);
  bytes = bytes.subspan(count);
  return taken;
}
template <typename Value>
requires std::is_trivially_copyable_v<Value>
bool TakeValue(std::span<const std::byte>& bytes, Value& value) {
  const auto taken = TakeBytes(bytes, sizeof value);
  if (taken.size() != sizeof value) return false;
  // Copies because the value may start at any offset in the buffer, where reading it through a
  // typed pointer could be misaligned.
  std::memcpy(&value, taken.data(), sizeof value);
  return true;
}

template <typename Value, typename Allocator>
requires std::is_trivially_copyable_v<Value>
bool TakeValue(std::span<const std::byte>& bytes, std::vector<Value, Allocator>& values) {
  std::uint64_t count;
  // Divides rather than multiplying, since a corrupt count could overflow: 2^61 values of 8 bytes
  // would wrap to 0. This also keeps the resize below within the bytes received.
  if (!TakeValue(bytes, count) || count > bytes.size() / sizeof(Value)) return false;
  values.resize(count);
  const auto taken = TakeBytes(bytes, count * sizeof(Value));
  // An empty vector may have a null data pointer, which memcpy doesn't permit even for 0 bytes.
  if (count > 0) std::memcpy(values.data(), taken.data(), taken.size());
  return true;
}

}  // namespace zolt
