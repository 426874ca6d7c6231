/*
 * Makes seeds when none is given, and converts given doubles to seeds. The automatic seeds prefer
 * the named value, then the hardware generator, and turn to the clock only if the hardware yields
 * 0. Zero stands for "no seed" between these steps, so zrngi31 and zrngi64 replace it by 1 at
 * their end.
 */
#include "numeric/random/seeds.h"

#include <unistd.h>

#include <algorithm>
#include <thread>

#include "numeric/random/hardware.h"
#include "numeric/random/hash.h"
#include "numeric/random/messages.h"
#include "runtime/process/clock.h"
#include "runtime/process/named_values.h"

namespace {

// The first reading that differs from `start`, or the last one if the clock stands still.
double NextTick(double start) {
  double now = start;
  for (int i = 0; i < 10'000'000 && now == start; ++i) now = bkztod();
  return now;
}

std::uint64_t FixedSeed() { return zolt::TruncateToWord(zolt::qjnrdget(U"qjbug.RNGSEED", 0.0)); }

}  // namespace

std::int32_t zrngt32() {
  const double start = bkztod();
  const double now = NextTick(start);
  // If the clock stood still, the difference is 0 and must not be a divisor.
  const double mixed = now == start ? now : now * (1 + 0x1p-50) / (now - start);
  // fmod comes first because a double beyond the range of the integer can't be converted.
  const auto seed = static_cast<std::uint32_t>(std::fmod(mixed, 0x1p32));
  return static_cast<std::int32_t>(std::max(seed, 1u));
}

std::uint64_t zrngt64() {
  const std::uint64_t thread = std::hash<std::thread::id>()(std::this_thread::get_id());
  const auto nanoseconds = static_cast<std::uint64_t>(NextTick(bkztod()) * 1e9);
  return zolt::fmix64(nanoseconds + static_cast<std::uint64_t>(getpid()) + 2 * thread + 1);
}

std::int32_t zrngi31() {
  if (const auto fixed = static_cast<std::uint32_t>(FixedSeed()); fixed != 0) {
    return static_cast<std::int32_t>(fixed);
  }
  std::uint32_t seed = RdRand32();
  if (seed == 0) seed = static_cast<std::uint32_t>(zrngt32());
  seed &= 0x7FFFFFFF;
  // Both ends of the 31-bit range become 1, which leaves 1 to 2^31 - 2.
  return seed == 0 || seed == 0x7FFFFFFF ? 1 : static_cast<std::int32_t>(seed);
}

std::uint64_t zrngi64() {
  if (const std::uint64_t fixed = FixedSeed(); fixed != 0) return fixed;
  std::uint64_t seed = RdRand32();
  seed = seed << 32 | RdRand32();
  if (seed == 0) seed = zrngt64();
  // Leaves at most 53 bits, which a double holds exactly. The shift can't result in 0: 2049 >> 11
  // is 1.
  if (seed > 2048) seed >>= 11;
  return std::max<std::uint64_t>(seed, 1);
}

double zrngd2i(double value, std::uint64_t limit) {
  if (!(value > 0) || std::isinf(value)) return 0;
  // The range is tested before the cast, which is undefined from 2^64 on.
  if (value < 0x1p64 && value == std::trunc(value) && static_cast<std::uint64_t>(value) <= limit)
    return value;

  int exponent;
  const double mantissa = std::frexp(value, &exponent);
  const auto largest = static_cast<double>(std::min<std::uint64_t>(limit, 1ull << 53));
  // The exponent is dropped, so values that differ by a power of two share a seed: with limit
  // 1002, 0.75 and 1.5 both have the mantissa 0.75 and give 0.25 * 2 * 1000 + 1 = 501.
  const double seed = std::floor((mantissa - 0.5) * 2 * (largest - 2) + 1);
  if (seed < 1 || seed > largest) {
    zrngmsg(zolt::StatusLevel::Error, zolt::QJRNG_E_RNG_819, {largest, value, seed});
  }
  return seed;
}
