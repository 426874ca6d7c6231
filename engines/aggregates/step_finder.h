// Maps times to steps of an axis, with a cache, since days and hours repeat.
#pragma once

#include <bit>
#include <cstdint>

#include "groups/axis.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

// Finds the steps of times on an axis. Not thread-safe.
class StepFinder {
 public:
  explicit StepFinder(const Axis& itsAxis) : axis(itsAxis), known(1 << kBits, {0, axis.StepOf(0)}) {}

  // Returns axis.StepOf(value). Shifts may move the ends of longer months beyond the first or the last step.
  double operator()(double value) {
    const auto bits = std::bit_cast<std::uint64_t>(value);
    Known& its = known[PlaceOf(value)];
    if (its.bits != bits) its = {bits, axis.StepOf(value)};
    return its.step;
  }

 private:
  static constexpr int kBits = 14;
  struct Known {
    std::uint64_t bits;
    double step;
  };

  // The addition moves the digits of whole numbers into the lowest bits, so that thousands of consecutive
  // ones have distinct slots.
  static std::size_t PlaceOf(double value) {
    constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
    return std::rotr(std::bit_cast<std::uint64_t>(value + 0x1.8p32), 20) * kFactor >> (64 - kBits);
  }

  const Axis& axis;
  AreaVector<Known> known;
};

}  // namespace zolt
