/*
 * Hashes bytes to 32 bits, and 64-bit words to 128 or 64. Each block of input is scrambled and
 * mixed into a state that starts as the seed. The length is mixed in last, before the finalizer
 * spreads every bit over the result.
 */
#include "numeric/random/hash.h"

#include <bit>
#include <cstring>

using zolt::fmix32;
using zolt::fmix64;

namespace {

std::uint32_t Scramble(std::uint32_t block) { return std::rotl(block * 0xCC9E2D51, 15) * 0x1B873593; }

}  // namespace

std::uint32_t zmurmur32(const void* bytes, std::int32_t length, std::uint32_t seed) {
  const auto* next = static_cast<const std::uint8_t*>(bytes);
  std::uint32_t hash = seed;
  for (std::int32_t left = length; left >= 4; left -= 4, next += 4) {
    std::uint32_t block;
    std::memcpy(&block, next, 4);
    hash = std::rotl(hash ^ Scramble(block), 13) * 5 + 0xE6546B64;
  }
  // The last one to three bytes are padded with zeros: 7 bytes are one block and a tail of 3.
  // Without the test of the sign, a length of -1 would also give a tail of 3.
  if (const int tail = length > 0 ? length & 3 : 0; tail > 0) {
    std::uint32_t block = 0;
    std::memcpy(&block, next, tail);
    hash ^= Scramble(block);
  }
  // The length tells apart inputs that the padding makes equal, such as the single byte 1 and the
  // bytes 1, 0.
  return fmix32(hash ^ static_cast<std::uint32_t>(length));
}

void zmurmur128(const std::uint64_t* words, std::int32_t count, std::uint64_t seed, std::uint64_t* hash) {
  constexpr std::uint64_t c1 = 0x87C37B91114253D5;
  constexpr std::uint64_t c2 = 0x4CF5AD432745937F;
  std::uint64_t h1 = seed;
  std::uint64_t h2 = seed;
  std::uint64_t length = 0;
  // The length counts whole pairs, so three words are hashed as 32 bytes.
  for (std::int32_t i = 0; i < count; i += 2, length += 16) {
    const std::uint64_t k1 = words[i];
    const std::uint64_t k2 = i + 1 < count ? words[i + 1] : fmix64(seed);
    h1 ^= std::rotl(k1 * c1, 31) * c2;
    h1 = (std::rotl(h1, 27) + h2) * 5 + 0x52DCE729;
    h2 ^= std::rotl(k2 * c2, 33) * c1;
    h2 = (std::rotl(h2, 31) + h1) * 5 + 0x38495AB5;
  }
  h1 ^= length;
  h2 ^= length;
  h1 += h2;
  h2 += h1;
  h1 = fmix64(h1);
  h2 = fmix64(h2);
  h1 += h2;
  h2 += h1;
  hash[0] = h1;
  hash[1] = h2;
}

std::uint64_t zmurmur64(const std::uint64_t* words, std::int32_t count, std::uint64_t seed) {
  std::uint64_t hash[2];
  zmurmur128(words, count, seed, hash);
  return hash[0] ^ hash[1];
}
