// How much a program has done since it last asked whether it should go on. What counts is time: a jump takes
// a nanosecond, an operation on long texts some microseconds.
#pragma once

#include <cstdint>

#include "host/api/interruption.h"

namespace zolt::programs {

inline constexpr std::size_t kTextEffort = 32;  // of an operation on texts; others have 1

class Effort {
 public:
  void Spend(std::size_t amount) {
    left -= static_cast<std::int64_t>(amount);
    if (left < 0) [[unlikely]]
      Ask();
  }

 private:
  void Ask() {
    left = kStretch;
    CheckInterruption();
  }

  static constexpr std::int64_t kStretch = 50'000;  // a millisecond, as a rule
  std::int64_t left = kStretch;
};

}  // namespace zolt::programs
