// Converts the outputs of an engine to integers and doubles. Each conversion uses whole outputs and saves no
// bits for the next call.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

namespace zolt {

template <typename Engine>
struct EngineOutput {
  static constexpr bool kWide = sizeof(typename Engine::Word) == 8;
  static constexpr bool kDelivers32 = !kWide || requires(Engine e) { e.Next32(); };

  static Engine& At(void* state) { return *static_cast<Engine*>(state); }

  static std::uint32_t zrng_uint32(void* state) {
    if constexpr (!kWide) {
      return At(state).Next();
    } else if constexpr (kDelivers32) {
      return At(state).Next32();
    } else {
      return static_cast<std::uint32_t>(At(state).Next() >> 32);
    }
  }
  static std::uint64_t zrng_uint64(void* state) {
    const std::uint64_t first = At(state).Next();
    if constexpr (kWide) return first;
    return first << 32 | At(state).Next();
  }

  // Repeats until the value is within (0, 1). If an engine is stuck, returns 0 after 99 attempts.
  template <typename Draw>
  static double InsideUnit(Draw draw) {
    for (int i = 0; i < 99; ++i) {
      if (const double value = draw(); value > 0 && value < 1) return value;
    }
    return 0;
  }

  // Conversions of one 32-bit output. Every sum is exact.
  static constexpr double kScale32 = Engine::kOutputBits == 31 ? 0x1p-31 : 0x1p-32;
  static double zrng_double_32_reject_zero(void* state) {
    return InsideUnit([state] { return zrng_uint32(state) * kScale32; });
  }
  static double zrng_double_32_open_open(void* state) { return (zrng_uint32(state) + 0.5) * kScale32; }
  static double zrng_double_32_open_closed(void* state) { return (zrng_uint32(state) + 1.0) * kScale32; }
  static double zrng_double_32_closed_open(void* state) { return zrng_uint32(state) * kScale32; }
  static double zrng_double_32_closed_closed(void* state) {
    const std::int64_t u = zrng_uint32(state);
    return static_cast<double>(u + (u & 1)) * kScale32;
  }

  // Conversions of the upper 53 bits of a 64-bit output, the precision of a double.
  static std::int64_t Draw53(void* state) { return static_cast<std::int64_t>(zrng_uint64(state) >> 11); }
  static double Scale53(std::int64_t t) { return static_cast<double>(t) * 0x1p-53; }
  static double zrng_double_53_reject_zero(void* state) {
    return InsideUnit([state] { return Scale53(Draw53(state)); });
  }
  static double zrng_double_53_open_open(void* state) { return Scale53(Draw53(state) | 1); }
  static double zrng_double_53_open_closed(void* state) { return Scale53(Draw53(state) + 1); }
  static double zrng_double_53_closed_open(void* state) { return Scale53(Draw53(state)); }
  static double zrng_double_53_closed_closed(void* state) {
    const std::int64_t t = Draw53(state);
    return Scale53(t + (t & 1));
  }

  // Conversions of a whole 64-bit output, rounded to the nearest double. Both halves are exact, so their sum
  // is rounded only once; a direct conversion would contain an unpredictable branch.
  static double Nearest(std::uint64_t u) {
    return static_cast<double>(u >> 32) * 0x1p32 + static_cast<double>(u & 0xFFFFFFFF);
  }
  // Replaces outputs that would be rounded to 1 by small ones, made of their low bits.
  static std::uint64_t BelowOne(std::uint64_t u) { return u >= 0xFFFFFFFFFFFFFC00 ? u << 54 : u; }
  static double zrng_double_64_reject_zero_one(void* state) {
    return InsideUnit([state] { return Nearest(zrng_uint64(state)) * 0x1p-64; });
  }
  static double zrng_double_64_open_open(void* state) {
    return Nearest(BelowOne(zrng_uint64(state) | 1)) * 0x1p-64;
  }
  static double zrng_double_64_open_closed(void* state) {
    return (Nearest(zrng_uint64(state)) + 1) * 0x1p-64;
  }
  static double zrng_double_64_closed_open(void* state) {
    return Nearest(BelowOne(zrng_uint64(state))) * 0x1p-64;
  }
  static double zrng_double_64_closed_closed(void* state) { return Nearest(zrng_uint64(state)) * 0x1p-64; }

  // Uses further outputs if there are leading zero bits, so that small values have full precision, too.
  static double zrng_double_infinite(void* state) {
    int exponent = -64;
    std::uint64_t u = zrng_uint64(state);
    while (u == 0) {
      exponent -= 64;
      if (exponent < -1074) return 0;
      u = zrng_uint64(state);
    }
    if (const int zeros = std::countl_zero(u); zeros > 0) {
      u = u << zeros | zrng_uint64(state) >> (64 - zeros);
      exponent -= zeros;
    }
    return std::ldexp(Nearest(u | 1), exponent);
  }

  static double zrng_double_crude(void* state) { return At(state).Crude(); }

  static double zrng_double_default(void* state) {
    return kWide ? zrng_double_64_reject_zero_one(state) : zrng_double_32_reject_zero(state);
  }
  static double* Fill(void* state, double* next, double* end) {
    Engine engine = At(state);  // a local copy can stay in registers
    for (; next != end; ++next) {
      *next = zrng_double_default(&engine);
      if (*next == 0) break;
    }
    At(state) = engine;
    return next;
  }
};

}  // namespace zolt
