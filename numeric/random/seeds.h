// Seeds that nobody gave, and seeds given as doubles.
#pragma once

#include <cmath>
#include <cstdint>

#include "host/api/export.h"

// Automatic seeds of 31 and of up to 53 bits, never 0. The named value "qjbug.RNGSEED" fixes them.
ZOLT_EXPORT std::int32_t zrngi31();
ZOLT_EXPORT std::uint64_t zrngi64();

// What they fall back to without a hardware generator: made from the clock, the process and the thread.
ZOLT_EXPORT std::int32_t zrngt32();
ZOLT_EXPORT std::uint64_t zrngt64();

// A seed from 1 to the limit. 0 for a value that asks for an automatic seed, being not positive or not
// finite. A value that is too large or not whole is mapped by its mantissa alone.
ZOLT_EXPORT double zrngd2i(double value, std::uint64_t limit);

namespace zolt {

// Truncates toward zero; a negative value becomes its two's complement, one out of range 0.
inline std::uint64_t TruncateToWord(double value) {
  const double magnitude = std::fabs(value);
  if (!(magnitude < 0x1p64)) return 0;
  const auto word = static_cast<std::uint64_t>(magnitude);
  return value < 0 ? -word : word;
}

}  // namespace zolt
