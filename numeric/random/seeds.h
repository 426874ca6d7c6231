// Automatic seeds, and conversion of seeds given as doubles.
#pragma once

#include <cmath>
#include <cstdint>

#include "host/api/export.h"

// Automatic seeds of 31 and of up to 53 bits, never 0. The named value "qjbug.RNGSEED" overrides them.
ZOLT_EXPORT std::int32_t zrngi31();
ZOLT_EXPORT std::uint64_t zrngi64();

// Used without a hardware generator: derived from the clock, the process and the thread.
ZOLT_EXPORT std::int32_t zrngt32();
ZOLT_EXPORT std::uint64_t zrngt64();

// Converts a double to a seed from 1 to the limit. Returns 0, which requests an automatic seed, for values
// that aren't positive or finite. Values that are too large or not integers are converted by their mantissa.
ZOLT_EXPORT double zrngd2i(double value, std::uint64_t limit);

namespace zolt {

// Truncates towards zero; a negative value is converted to its two's complement, one out of range to 0.
inline std::uint64_t TruncateToWord(double value) {
  const double magnitude = std::fabs(value);
  if (!(magnitude < 0x1p64)) return 0;
  const auto word = static_cast<std::uint64_t>(magnitude);
  return value < 0 ? -word : word;
}

}  // namespace zolt
