// The steps of values, of which most come again: days, hours.
#pragma once

#include <bit>
#include <cstdint>

#include "groups/axis.h"
#include "runtime/process/heap.h"

namespace zolt {

// Serves one thread.
class StepFinder {
 public:
  explicit StepFinder(const Axis& itsAxis) : axis(itsAxis), known(1 << kBits, {0, axis.StepOf(0)}) {}

  // As the axis has it. Shifts may bring the ends of longer months beyond its first and its last step.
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

  // Whole numbers count in the lowest bits, so that thousands which follow each other have a place each.
  static std::size_t PlaceOf(double value) {
    constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
    return std::rotr(std::bit_cast<std::uint64_t>(value + 0x1.8p32), 20) * kFactor >> (64 - kBits);
  }

  const Axis& axis;
  AreaVector<Known> known;
};

}  // namespace zolt
