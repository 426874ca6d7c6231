#pragma once

#include <cstdint>

namespace zolt {

// A step of the classic congruential generator modulo 2^31 - 1, over which the product's upper bits fold onto
// the lower ones. 0 stays 0.
constexpr std::uint32_t NextCongruential(std::uint32_t state) {
  constexpr std::uint32_t kModulus = 0x7FFFFFFF;
  const std::uint64_t product = std::uint64_t{state} * 397204094;
  const auto folded = static_cast<std::uint32_t>((product & kModulus) + (product >> 31));
  return folded >= kModulus ? folded - kModulus : folded;
}

// Small numbers for names and samples, from 1 to 2^31 - 2: easily guessed, so never for keys. A state of 0 is
// seeded from the clock.
std::int32_t qjRand(std::uint32_t& state);

}  // namespace zolt
