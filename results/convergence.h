// How searches for the best parameters have ended, in words for clients.
#pragma once

#include <cstdint>

#include "host/api/text.h"

namespace zolt {

struct Convergence {
  Text reason;
  std::int32_t status;  // 0 converged, 1 with reservations, 2 stopped before, 3 failed
};

struct SearchLimits {
  double value = 0, gradient = 0;  // of convergence
  double iterations = 0, evaluations = 0, seconds = 0;
};

// By the code of the end and the number of the technique.
Convergence ConvStatusMsg(std::int32_t end, std::int32_t technique, const SearchLimits& limits);

}  // namespace zolt
