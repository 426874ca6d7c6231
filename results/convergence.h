// Result tables of iterative searches for the best parameters.
#pragma once

#include <cstdint>
#include <span>

#include "host/api/results.h"
#include "host/api/text.h"
#include "numeric/optimize/newton.h"

namespace zolt {

// How a search has ended, as clients see it.
struct Convergence {
  Text reason;
  std::int32_t status;  // 0 converged, 1 converged with reservations, 2 stopped early, 3 failed
};

// When a search ends, including the time limit, which the caller checks.
struct SearchLimits : NewtonSearch::Limits {
  double seconds = 0;
};

// Describes the end of a search, given its code and the number of the technique.
Convergence ConvStatusMsg(std::int32_t end, std::int32_t technique, const SearchLimits& limits);

// The iteration history of a search, and the reason why it ended.
void AddSteps(std::span<const NewtonSearch::Step> steps, QJTable& table);
void AddConvergence(const Convergence& found, QJTable& table, TextView reason = U"Reason",
                    TextView status = U"Status");

// Information criteria, for comparing models with different numbers of parameters. Missing if the deviance is
// missing.
struct FitCriteria {
  double aic, aicc, bic;

  FitCriteria(double deviance, double parameters, double rows);
};

}  // namespace zolt
