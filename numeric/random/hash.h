// Hashes of the MurmurHash3 family. Keys and thread numbers are hashed with them before they are passed to
// the engines, so random streams depend on every bit of the results.
#pragma once

#include <cstdint>

#include "host/api/export.h"

namespace zolt {

// The finalizers: bijections that map only 0 to 0.
constexpr std::uint32_t fmix32(std::uint32_t h) {
  h ^= h >> 16;
  h *= 0x85EBCA6B;
  h ^= h >> 13;
  h *= 0xC2B2AE35;
  return h ^ h >> 16;
}

constexpr std::uint64_t fmix64(std::uint64_t x) {
  x ^= x >> 33;
  x *= 0xFF51AFD7ED558CCD;
  x ^= x >> 33;
  x *= 0xC4CEB9FE1A85EC53;
  return x ^ x >> 33;
}

// The finalizer of SplitMix64, for consecutive numbers (Steele, Lea and Flood, OOPSLA 2014). Callers first
// add multiples of the golden ratio, or multiply by it.
inline constexpr std::uint64_t kGoldenRatio = 0x9E3779B97F4A7C15;
constexpr std::uint64_t smix64(std::uint64_t x) {
  x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9;
  x = (x ^ x >> 27) * 0x94D049BB133111EB;
  return x ^ x >> 31;
}

}  // namespace zolt

ZOLT_EXPORT std::uint32_t zmurmur32(const void* bytes, std::int32_t length, std::uint32_t seed);

// These functions hash 64-bit words; an odd number of words is completed with one derived from the seed.
ZOLT_EXPORT void zmurmur128(const std::uint64_t* words, std::int32_t count, std::uint64_t seed,
                            std::uint64_t* hash);
ZOLT_EXPORT std::uint64_t zmurmur64(const std::uint64_t* words, std::int32_t count, std::uint64_t seed);
