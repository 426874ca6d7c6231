// Costs of operations, in units of about a nanosecond, the time of a jump. An operation on long texts takes
// some microseconds.
#pragma once

#include <cstddef>

#include "host/api/interruption.h"

namespace zolt::programs {

inline constexpr std::size_t kTextCost = 32;     // of an operation on texts; others cost 1
inline constexpr std::size_t kBytesPerJump = 8;  // bytes of text that are processed in the time of a jump

}  // namespace zolt::programs
