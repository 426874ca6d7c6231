// What the operations of a program count as effort. A jump takes a nanosecond, an operation on long texts
// some microseconds.
#pragma once

#include <cstddef>

#include "host/api/interruption.h"

namespace zolt::programs {

inline constexpr std::size_t kTextEffort = 32;  // of an operation on texts; others have 1
inline constexpr std::size_t kBytesAJump = 8;   // of texts that take the time of a jump

}  // namespace zolt::programs
