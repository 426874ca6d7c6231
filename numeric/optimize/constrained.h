// Minimises a smooth function by its first and second derivatives, where linear constraints hold: at the
// result to the last digits, and at every point on the way.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "host/api/missing.h"
#include "numeric/optimize/newton.h"

namespace zolt {

// a'x = b for the first of them, a'x >= b for the others.
struct LinearConstraints {
  struct Row {
    std::vector<double> a;
    double b;
  };
  std::vector<Row> rows{};
  std::size_t equalities = 0;
};

// Minimises g'd + d'Hd/2 for a definite matrix H, given as a packed triangle, where the constraints hold for
// x + d. They do for x. `held` gets the places of those that keep it from falling further.
std::vector<double> MinimizeQuadratic(const std::vector<double>& g, const std::vector<double>& h,
                                      const LinearConstraints& constraints, const std::vector<double>& x,
                                      std::vector<std::size_t>* held = nullptr);

// The nearest point where the constraints hold. Nothing when there is none.
std::optional<std::vector<double>> FindAllowed(const std::vector<double>& x,
                                               const LinearConstraints& constraints);

class ConstrainedSearch {
 public:
  struct Values {
    double value;
    std::vector<double> gradient, hessian;  // packed
  };
  // Nothing ends the search. A missing value means that the function has none there.
  using Function = std::function<std::optional<Values>(const std::vector<double>& x)>;

  ConstrainedSearch(LinearConstraints itsConstraints, NewtonSearch::Limits itsLimits)
      : constraints(std::move(itsConstraints)), limits(std::move(itsLimits)) {}

  NewtonSearch::End Run(std::vector<double> start, Function itsFunction);

  const std::vector<double>& Best() const { return x; }
  const Values& AtBest() const { return here; }
  const std::vector<NewtonSearch::Step>& Steps() const { return steps; }
  // Whether a constraint keeps the function from falling further.
  bool IsActive(std::size_t row) const;
  // The inverse of the second derivatives as far as the constraints leave room, packed. Empty when there is
  // none.
  std::vector<double> Inverse() const;

 private:
  // A ridge that changes by small factors follows narrow valleys, where there is often a saddle nearby.
  static constexpr double kLeastRidge = 1e-6, kLargestRidge = 1e15, kFactor = 4;
  static constexpr double kHardly = 1e-6;  // of a value: a difference that doesn't count
  static constexpr double kOpen = 1e-12;   // of a second derivative: a ridge that holds open ways alone
  static constexpr double kFar = 0.1, kNear = 1e-4;  // of the parameters: how far to look for a way down

  NewtonSearch::End Descend();
  bool LeaveSaddle();
  bool LeaveFlat(const std::vector<double>& h);
  double LengthOf(const std::vector<double>& way) const;
  bool Try(const std::vector<double>& d, double share = 1, double slack = 0);
  double LeastSize() const;
  double OwnSize(std::size_t i) const;
  bool Raise(double& ridge, std::vector<double>& h) const;
  bool FindStep(double& ridge, std::vector<double>& h, std::vector<double>& d) const;
  bool Stiffen(const std::vector<std::size_t>& held, double ridge, std::vector<double>& h) const;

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
