// How searches for the best parameters have ended, in words for clients.
#pragma once

#include <cstdint>
#include <span>

#include "host/api/results.h"
#include "host/api/text.h"
#include "numeric/optimize/newton.h"

namespace zolt {

struct Convergence {
  Text reason;
  std::int32_t status;  // 0 converged, 1 with reservations, 2 stopped before, 3 failed
};

struct SearchLimits {
  double value = 0, gradient = 0;  // of convergence
  double iterations = 0, evaluations = 0, seconds = 0;
};

// What a search has found on its way.
void AddSteps(std::span<const NewtonSearch::Step> steps, QJTable& table);

// By the code of the end and the number of the technique.
Convergence ConvStatusMsg(std::int32_t end, std::int32_t technique, const SearchLimits& limits);

}  // namespace zolt
