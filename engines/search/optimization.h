// Looks for the point at which what a program says of the rows adds up to the most, within bounds and linear
// constraints.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "engines/search/objective.h"
#include "numeric/optimize/constrained.h"
#include "numeric/optimize/newton.h"

namespace zolt {

// What all searches of a request have in common.
struct OptimizationPlan {
  ObjectiveProgram objective;
  std::vector<std::vector<double>> starts;  // the values to start from, by parameter
  std::size_t shownStarts = 0;              // the best ones; 0: all
  LinearConstraints constraints;
  std::vector<std::size_t> places;  // of the client's constraints among them
  NewtonSearch::Limits limits;
  double seconds = std::numeric_limits<double>::max();
  bool hasDerivatives = true, wantsCovariance = true;
  bool mayBeEmpty = false;  // without rows nothing is found, which is fine
};

struct Optimum {
  struct Start {
    std::vector<double> x;
    double value;
  };

  std::vector<Start> starts;
  std::vector<double> estimates;
  std::vector<double> covariance;  // packed; empty when nobody knows it
  std::vector<NewtonSearch::Step> steps;
  NewtonSearch::End end = NewtonSearch::kRunning;
  double value = 0;  // the negative sum over all rows
  std::int64_t rows = 0;
  std::vector<bool> isActive;  // by constraint
};

// In those of the rows that have been found before. Only the last process gets the
// optimum. Collective.
Status FindOptimum(RequestContext& ccx, const OptimizationPlan& plan, ObjectiveRows& rows,
                   std::optional<Optimum>& found);

}  // namespace zolt
