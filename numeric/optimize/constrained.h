// Minimizes a smooth function subject to linear constraints by Newton's method with second derivatives. The
// constraints hold with full precision at every point.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "host/api/missing.h"
#include "numeric/optimize/newton.h"

namespace zolt {

// Linear equations and inequalities: a'x = b for the first `equalities` rows, a'x >= b for the others.
struct LinearConstraints {
  struct Row {
    std::vector<double> a;
    double b;
  };
  std::vector<Row> rows{};
  std::size_t equalities = 0;
};

// Quadratic programming: minimizes g'd + d'Hd/2 for a positive definite matrix H, given as a packed triangle,
// so that x + d satisfies the constraints, as x does. `held` returns the indices of the active constraints.
std::vector<double> MinimizeQuadratic(const std::vector<double>& g, const std::vector<double>& h,
                                      const LinearConstraints& constraints, const std::vector<double>& x,
                                      std::vector<std::size_t>* held = nullptr);

// The nearest point that satisfies the constraints. Empty if there is none.
std::optional<std::vector<double>> FindFeasible(const std::vector<double>& x,
                                                const LinearConstraints& constraints);

// Newton's method with a quadratic program for each step. A ridge on the second derivatives limits steps for
// which the quadratic model isn't accurate.
class ConstrainedSearch {
 public:
  // The function and its derivatives at a point.
  struct Values {
    double value;
    std::vector<double> gradient, hessian;  // packed lower triangle
  };
  // An empty result ends the search. A missing value means that the function is undefined at x.
  using Function = std::function<std::optional<Values>(const std::vector<double>& x)>;

  ConstrainedSearch(LinearConstraints itsConstraints, NewtonSearch::Limits itsLimits)
      : constraints(std::move(itsConstraints)), limits(std::move(itsLimits)) {}

  NewtonSearch::End Run(std::vector<double> start, Function itsFunction);

  const std::vector<double>& Best() const { return x; }
  const Values& AtBest() const { return here; }
  const std::vector<NewtonSearch::Step>& Steps() const { return steps; }
  // Whether the constraint prevents a further decrease of the function.
  bool IsActive(std::size_t row) const;
  // The packed inverse of the second derivatives within the constraints. Empty if it doesn't exist.
  std::vector<double> Inverse() const;

 private:
  // The ridge changes by small factors, to follow narrow valleys, where saddle points are often close.
  static constexpr double kLeastRidge = 1e-6, kLargestRidge = 1e15, kFactor = 4;
  static constexpr double kHardly = 1e-6;  // relative difference of values that is insignificant
  // Relative to second derivatives: a ridge that affects only flat directions.
  static constexpr double kOpen = 1e-12;
  // Relative to the parameters: distances at which a descent direction is searched for.
  static constexpr double kFar = 0.1, kNear = 1e-4;

  NewtonSearch::End Descend();
  bool LeaveSaddle();
  bool LeaveFlat(const std::vector<double>& h);
  double LengthOf(const std::vector<double>& way) const;
  bool Try(const std::vector<double>& d, double fraction = 1, double slack = 0);
  double LeastSize() const;
  double OwnSize(std::size_t i) const;
  bool MakeDefinite(double& ridge, std::vector<double>& h) const;
  bool FindStep(double& ridge, std::vector<double>& h, std::vector<double>& d) const;
  bool RaiseAcrossConstraints(const std::vector<std::size_t>& held, double ridge,
                              std::vector<double>& h) const;

  const LinearConstraints constraints;
  const NewtonSearch::Limits limits;
  Function function;
  std::vector<double> x;
  Values here{kMissing, {}, {}};
  std::vector<NewtonSearch::Step> steps;
  double leastSize = 0;
  std::int32_t evaluations = 0, sinceStep = 0;
  bool isTooLate = false;
};

}  // namespace zolt
