#pragma once

#include <cstdint>
#include <limits>
#include <optional>

namespace zolt {

struct FitOptions {
  bool mayStay = false;  // many models may stay with the owners of their groups
  bool testEffects = false;
  bool testIntercept = false;
  std::int32_t testColumnLimit = 300;  // effects with more aren't tested
  std::int32_t parameterLimit = std::numeric_limits<std::int32_t>::max();
  std::optional<double> stayLevel;  // of effects that are to stay in the model; none: all do
};

}  // namespace zolt
