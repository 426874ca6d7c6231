// Derivative-free minimization with the Nelder-Mead simplex method, with step factors adapted to the number
// of variables (Gao and Han, Computational Optimization and Applications 51, 2012).
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "numeric/optimize/newton.h"

namespace zolt {

class SimplexSearch {
 public:
  // Returning false ends the search. A missing value means that the function is undefined there.
  using Function = std::function<bool(const std::vector<double>& x, double& value)>;

  // `limits.value` is the tolerance of the differences between the simplex's values, relative to them.
  SimplexSearch(NewtonSearch::Limits itsLimits, Function itsFunction)
      : limits(std::move(itsLimits)), function(std::move(itsFunction)) {}

  NewtonSearch::End Run(std::vector<double> start);

  const std::vector<double>& Best() const { return corners.front().x; }
  double Value() const { return corners.front().value; }
  const std::vector<NewtonSearch::Step>& Steps() const { return steps; }

 private:
  // A corner of the simplex, and the function there.
  struct Corner {
    std::vector<double> x;
    double value;
  };

  bool Evaluate(Corner& corner);
  bool Surround();
  bool Move();
  bool Shrink();
  Corner Along(double factor) const;
  bool IsFlat() const;
  void Report();

  const NewtonSearch::Limits limits;
  const Function function;
  std::vector<Corner> corners;  // the best one first
  std::vector<NewtonSearch::Step> steps;
  std::int32_t evaluations = 0, reported = 0;
};

}  // namespace zolt
