// Maximizes the sum of a program's results over rows, within bounds and linear constraints.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "engines/optimizer/objective.h"
#include "numeric/optimize/constrained.h"
#include "numeric/optimize/newton.h"

namespace zolt {

// Parameters that all searches of a request share.
struct OptimizationPlan {
  ObjectiveProgram objective;
  std::vector<std::vector<double>> starts;  // start values by parameter; all combinations are tried
  std::size_t shownStarts = 0;              // number of best start points to report; 0: all
  LinearConstraints constraints;
  std::vector<std::size_t> places;  // position of the client's constraints in `constraints`
  NewtonSearch::Limits limits;
  double seconds = std::numeric_limits<double>::max();
  bool hasDerivatives = true, wantsCovariance = true;
  bool mayBeEmpty = false;  // having no rows isn't an error
};

// The result of a search.
struct Optimum {
  struct Start {
    std::vector<double> x;
    double value;
  };

  std::vector<Start> starts;
  std::vector<double> estimates;
  std::vector<double> covariance;  // packed; empty if unknown
  std::vector<NewtonSearch::Step> steps;
  NewtonSearch::End end = NewtonSearch::kRunning;
  double value = 0;  // negative sum over all rows
  std::int64_t rows = 0;
  std::vector<bool> isActive;  // by constraint of the client
};

// Searches over the rows selected by the last call of rows.Find. Only the last process gets the result.
// Collective.
Status FindOptimum(RequestContext& ccx, const OptimizationPlan& plan, ObjectiveRows& rows,
                   std::optional<Optimum>& found);

}  // namespace zolt
