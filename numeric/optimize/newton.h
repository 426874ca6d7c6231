// Minimises a smooth function by its first and second derivatives. The search asks where it wants to know
// them, so that many searches can share a pass over the data:
//
//   NewtonSearch search(start, limits);
//   while (search.IsRunning()) {
//     Evaluate(search.Point(), value, gradient, hessian);
//     search.Tell(value, gradient, hessian);
//   }
//
// Where the function isn't convex, or grows along a step, the step turns towards the steepest descent.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "numeric/linear/packed_shape.h"

namespace zolt {

class NewtonSearch {
 public:
  // How a search has ended; codes as other modules know them.
  enum End : std::int32_t {
    kGradientConverged = 6,
    kValueConverged = 5,
    kRunning = 1234567,
    kNoValue = -1,       // at the start
    kNoBottom = -5,      // the function falls for ever, or no step lowers it though the gradient isn't small
    kTooManySteps = -8,  // or evaluations
    kTooLate = -9
  };
  struct Limits {
    double gradient = 1e-8;  // of what a step may still gain, in the value
    double value = 0;        // of what the last step has gained, in the value
    std::int32_t fewestSteps = 0;
    std::int32_t mostSteps = 50;
    std::int32_t mostEvaluations = 500;
    std::vector<double> lower{}, upper{};  // of the variables; none without
  };
  // What was known when a step had been taken.
  struct Step {
    std::int32_t number;
    std::int32_t evaluations;  // since the last one
    double value, change, gradient;
  };

  // `itsShape` is that of the second derivatives. Variables that are apart come first.
  NewtonSearch(std::vector<double> start, Limits itsLimits, const PackedShape& itsShape = {});

  bool IsRunning() const { return end == kRunning; }
  const std::vector<double>& Point() const { return trial; }
  // The second derivatives are packed. A missing value means that the function has none there.
  void Tell(double value, std::span<const double> gradient, std::span<const double> hessian);
  void Stop(End why) { end = why; }

  End HowItEnded() const { return end; }
  bool HasConverged() const { return IsConverged(end); }
  static bool IsConverged(End end) { return end >= 0 && end != kRunning; }
  const std::vector<Step>& Steps() const { return steps; }
  // The best point so far, and what is known there.
  const std::vector<double>& Best() const { return best; }
  double Value() const { return bestValue; }
  const std::vector<double>& Hessian() const { return bestHessian; }

 private:
  using HeldSteps = std::vector<std::optional<double>>;  // of variables that bounds hold

  bool IsFixed(std::size_t i) const;
  void FindStep();
  bool SolveForStep(const HeldSteps& held);
  bool HoldAtBounds(HeldSteps& held) const;
  void TurnDown();
  bool FallsForEver(double share) const;

  double SquareOfStep() const;

  const Limits limits;
  const PackedShape shape;
  End end = kRunning;
  std::vector<double> trial, best, bestGradient, bestHessian, step;
  double bestValue = std::numeric_limits<double>::infinity();
  double ridge = 0;
  double gain = 0;  // that the step promises, in the value
  std::vector<double> firstHessian;
  double length = 0, lastLength = 0;  // squares of the last steps' lengths, as the first one measures them
  bool isLast = false;
  std::int32_t evaluations = 0, sinceStep = 0;
  std::vector<Step> steps;
};

}  // namespace zolt
