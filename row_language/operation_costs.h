// Costs of operations, in units of about a nanosecond, the time of a jump. An operation on long texts takes
// some microseconds.
#pragma once

#include <cstddef>

#include "host/api/interruption.h"

namespace zolt::programs {

inline constexpr std::size_t kTextCost = 32;     // of an operation on texts; others cost 1
inline constexpr std::size_t kBytesPerUnit = 8;  // of text
// A round of a loop takes several units. Loops over the characters of a long text process it as often as it
// has characters.
inline constexpr std::size_t kBytesPerRound = 128;

}  // namespace zolt::programs
