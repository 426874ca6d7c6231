#pragma once

#include <cstdint>

namespace zolt {

// A step of the multiplicative congruential generator modulo 2^31 - 1, which adds the upper bits of the
// product to the lower ones. 0 remains 0.
constexpr std::uint32_t NextCongruential(std::uint32_t state) {
  constexpr std::uint32_t kModulus = 0x7FFFFFFF;
  const std::uint64_t product = std::uint64_t{state} * 397204094;
  const auto folded = static_cast<std::uint32_t>((product & kModulus) + (product >> 31));
  return folded >= kModulus ? folded - kModulus : folded;
}

// Random numbers from 1 to 2^31 - 2 for names and samples. They are predictable, so never use them for keys.
// A state of 0 is seeded from the clock.
std::int32_t qjRand(std::uint32_t& state);

}  // namespace zolt
