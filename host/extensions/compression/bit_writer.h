// Writes bits in the order of the deflate format.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace zolt {

class BitWriter {
 public:
  static constexpr std::size_t kReserve = 8;  // bytes after the end that may be overwritten

  explicit BitWriter(std::byte* target) : begin(target), at(target) {}

  void Put(std::uint64_t value, int count) {  // at most 56 bits, the lowest first
    bits |= value << held;
    held += count;
    std::memcpy(at, &bits, sizeof bits);
    at += held / 8;
    bits >>= held / 8 * 8;
    held %= 8;
  }
  void PutZeros(std::size_t count) {
    for (; count > 32; count -= 32) Put(0, 32);
    Put(0, static_cast<int>(count));
  }
  // Aligns to the next byte first.
  void PutBytes(std::span<const std::byte> bytes) {
    Put(0, (8 - held) % 8);
    if (!bytes.empty()) std::memcpy(at, bytes.data(), bytes.size());
    at += bytes.size();
  }
  std::size_t Size() const { return static_cast<std::size_t>(at - begin); }

 private:
  std::byte* const begin;
  std::byte* at;
  std::uint64_t bits = 0;
  int held = 0;
};

}  // namespace zolt
