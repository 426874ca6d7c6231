// What clients learn of searches for the best parameters.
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

struct SearchLimits : NewtonSearch::Limits {
  double seconds = 0;
};

// By the code of the end and the number of the technique.
Convergence ConvStatusMsg(std::int32_t end, std::int32_t technique, const SearchLimits& limits);

// What a search has found on its way, and how it has ended.
void AddSteps(std::span<const NewtonSearch::Step> steps, QJTable& table);
void AddConvergence(const Convergence& found, QJTable& table, TextView reason = U"Reason",
                    TextView status = U"Status");

// By these, fits with different numbers of parameters compare. Missing where the deviance is.
struct FitCriteria {
  double aic, aicc, bic;

  FitCriteria(double deviance, double parameters, double rows);
};

}  // namespace zolt
