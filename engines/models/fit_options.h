// Options that all kinds of models share.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

namespace zolt {

struct FitOptions {
  // If there are many models, they may stay distributed over the owners of their groups.
  bool mayStay = false;
  bool findLeverages = false;  // keeps the fit of shifted columns
  bool testEffects = false;
  bool testIntercept = false;
  std::int32_t testColumnLimit = 300;  // effects with more columns aren't tested
  bool testsMore = false;              // except for those whose test is fast
  std::int32_t parameterLimit = std::numeric_limits<std::int32_t>::max();
  std::optional<double> stayLevel;  // significance level for backward selection; none: all effects stay
};

}  // namespace zolt
