// Newton's method for minimizing a smooth function with its first and second derivatives. The search requests
// evaluations from the caller, so that many searches can share a pass over the data:
//
//   NewtonSearch search(start, limits);
//   while (search.IsRunning()) {
//     Evaluate(search.Point(), value, gradient, hessian);
//     search.Tell(value, gradient, hessian);
//   }
//
// If the function isn't convex, or increases along a step, the step is turned towards the steepest descent.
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
  // The reason for the end of a search; the codes are also used by other modules.
  enum End : std::int32_t {
    kGradientConverged = 6,
    kValueConverged = 5,
    kRunning = 1234567,
    kNoValue = -1,  // undefined at the start
    // The function decreases forever, or no step decreases it although the gradient isn't small.
    kNoBottom = -5,
    kTooManySteps = -8,  // or too many evaluations
    kTooLate = -9
  };
  // When a search ends, and the bounds of the variables.
  struct Limits {
    double gradient = 1e-8;  // tolerance of the possible gain of a step, relative to the value
    double value = 0;        // tolerance of the last gain, relative to the value
    std::int32_t fewestSteps = 0;
    std::int32_t mostSteps = 50;
    std::int32_t mostEvaluations = 500;
    std::vector<double> lower{}, upper{};  // bounds of the variables; empty without bounds
    bool halvesSteps = false;              // where the function is undefined, instead of turning them
  };
  // The state after a step.
  struct Step {
    std::int32_t number;
    std::int32_t evaluations;  // since the last step
    double value, change, gradient;
  };

  // `itsShape` is the shape of the second derivatives. Variables that are apart must come first.
  NewtonSearch(std::vector<double> start, Limits itsLimits, const PackedShape& itsShape = {});

  bool IsRunning() const { return end == kRunning; }
  const std::vector<double>& Point() const { return trial; }
  // Passes the function at Point(). `hessian` is packed. A missing value means that the function is undefined
  // there.
  void Tell(double value, std::span<const double> gradient, std::span<const double> hessian);
  void Stop(End why) { end = why; }

  End HowItEnded() const { return end; }
  bool HasConverged() const { return IsConverged(end); }
  static bool IsConverged(End end) { return end >= 0 && end != kRunning; }
  const std::vector<Step>& Steps() const { return steps; }
  // The best point so far, and the function there.
  const std::vector<double>& Best() const { return best; }
  double Value() const { return bestValue; }
  // The decrease by another step, as predicted by the derivatives there. Infinite if the function isn't
  // convex.
  double PossibleGain() const { return ridge > 0 ? std::numeric_limits<double>::infinity() : gain; }
  const std::vector<double>& Hessian() const { return bestHessian; }
  // The second derivatives at the point before; empty if there is none.
  const std::vector<double>& LastHessian() const { return lastHessian; }

 private:
  using HeldSteps = std::vector<std::optional<double>>;  // steps of variables limited by bounds

  bool IsFixed(std::size_t i) const;
  void FindStep();
  bool SolveForStep(const HeldSteps& held);
  bool HoldAtBounds(HeldSteps& held) const;
  void HalveStep();
  void TurnDown();
  bool DivergesToInfinity(double fraction) const;

  double SquareOfStep() const;

  const Limits limits;
  const PackedShape shape;
  End end = kRunning;
  std::vector<double> trial, best, bestGradient, bestHessian, lastHessian, step;
  double bestValue = std::numeric_limits<double>::infinity();
  double ridge = 0;
  double gain = 0;  // predicted decrease, relative to the value
  std::vector<double> firstHessian;
  double length = 0, lastLength = 0;  // squared lengths of the last steps, in the metric of the first Hessian
  bool isLast = false;
  std::int32_t evaluations = 0, sinceStep = 0;
  std::vector<Step> steps;
};

}  // namespace zolt
