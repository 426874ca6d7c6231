#include "numeric/distributions/quantile_solver.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "numeric/distributions/tails.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr int kMostSteps = 70;

// Secant method on the logits of the probabilities, restricted to a bracket.
class Solver {
 public:
  explicit Solver(QuantProblem& problem) : p(problem) {}
  std::int32_t Solve();

 private:
  // A point at which the distribution function was evaluated.
  struct Point {
    double x, value, logit;
  };

  // These return false if the search has ended with `result`.
  bool Evaluate(double x);
  bool StartFromGuess();
  bool FindBracket();
  bool EvaluateBracket();
  bool Step();
  bool TryMiddle(double middle);

  bool End(std::int32_t status) {
    p.status = status;
    result = status == 0 ? 0 : 1;
    return false;
  }

  double Logit(double value) const;  // of the lower tail, for any scale
  double Distance(double logit) const { return std::fabs(logit - p.targetLogit); }
  bool IsClose(double logit) const { return Distance(logit) < std::fabs(p.targetLogit) * p.tolerance; }
  Point Current() const { return {p.x, p.currentValue, p.currentLogit}; }
  void SetEnd(bool below, const Point& at) {
    (below ? p.belowX : p.aboveX) = at.x;
    (below ? p.belowValue : p.aboveValue) = at.value;
    (below ? p.belowLogit : p.aboveLogit) = at.logit;
  }

  QuantProblem& p;
  Point before{}, last{};  // the two points of the secant
  std::int32_t result = 1;
};

double Solver::Logit(double value) const {
  if (p.scale == 0) return std::log(value / (1 - value));
  const double logit = value - LogComplement(value);
  return p.scale == 1 ? logit : -logit;
}

bool Solver::Evaluate(double x) {
  p.x = x;
  if (p.evaluate(&p) != 0) return false;
  if (p.scale == 0) {
    p.currentValue = std::fmax(std::fmin(*p.value, 0.999999999), kRounding);
    p.converged = std::fabs(p.currentValue - p.target) < std::fabs(p.target) * p.tolerance;
    p.currentLogit = Logit(p.currentValue);
  } else {
    p.currentValue = std::fmin(*p.value, -2.220446049250314e-16);
    p.currentLogit = Logit(p.currentValue);
    p.converged = Distance(p.currentLogit) < std::max(1.0, std::fabs(p.targetLogit)) * p.tolerance;
  }
  if (p.converged) result = 0;
  return !p.converged;
}

bool Solver::StartFromGuess() {
  if (p.initialGuess == nullptr) return true;
  if (p.initialGuess(&p) != 0) return false;
  if (p.stepMode != 1) return true;
  if (!Evaluate(0)) return false;
  // The factors increase the distance from 0 on either side of it.
  const double beyond = p.scale == 2 ? p.target - *p.value : *p.value - p.target;
  if (beyond != 0) p.startX = std::copysign(p.startX, -beyond);
  if (beyond > 0) std::swap(p.growFactor, p.shrinkFactor);
  return true;
}

bool Solver::FindBracket() {
  if (std::isnan(p.target) || p.lowerBound > p.startX) return End(12345677);
  if (!Evaluate(p.startX)) return false;
  const bool below = p.currentValue < p.target;
  const double factor = below == (p.scale != 2) ? p.growFactor : p.shrinkFactor;
  SetEnd(true, Current());
  SetEnd(false, Current());
  for (int step = 0; below ? p.currentValue < p.target : p.currentValue > p.target; ++step) {
    if (step == kMostSteps) return End(1);
    SetEnd(below, Current());
    if (!Evaluate(p.x * factor)) return false;
    SetEnd(!below, Current());
  }
  return true;
}

bool Solver::EvaluateBracket() {
  p.target = p.currentValue;
  p.targetLogit = Logit(p.target);
  if (!Evaluate(p.belowX)) return false;
  SetEnd(true, Current());
  if (!Evaluate(p.aboveX)) return false;
  SetEnd(false, Current());
  return true;
}

// Moves to the point where the secant reaches the target.
bool Solver::Step() {
  if (last.logit == before.logit) return End(IsClose(last.logit) ? 0 : 1);
  const double share = (p.targetLogit - before.logit) / (last.logit - before.logit);
  double x, move;  // the step relative to x
  if (p.stepMode == 2) {
    if (last.x <= 0) return End(1);
    move = std::fmin(5, share * std::log(last.x / before.x));
    x = before.x * std::exp(move);
  } else {
    x = before.x + share * (last.x - before.x);
    move = (x - before.x) / x;
  }
  const double largest = std::max(std::fabs(p.targetLogit), std::fabs(last.logit));
  if (std::fabs(move) < p.tolerance || Distance(last.logit) < largest * p.valueTolerance) {
    p.x = x;
    return End(0);
  }

  const double middle = 0.5 * (p.belowX + p.aboveX);
  before = last;
  if (!Evaluate(x) || (p.bisect && !TryMiddle(middle))) return false;
  last = Current();
  if (last.value <= p.target) SetEnd(true, last);
  if (last.value >= p.target) SetEnd(false, last);
  return last.value != p.target || End(0);
}

// Uses the middle of the bracket instead of the secant's point if that isn't closer.
bool Solver::TryMiddle(double middle) {
  const Point secant = Current();
  if (!Evaluate(middle)) return false;
  // The distribution is constant between both.
  for (int i = 0; i < 10 && p.currentLogit == secant.logit; ++i) {
    middle = 0.5 * (middle + (secant.logit == p.aboveLogit ? p.belowX : p.aboveX));
    if (!Evaluate(middle)) return false;
  }
  const bool stuck = secant.logit == before.logit && !IsClose(secant.logit);
  if (stuck || Distance(p.currentLogit) < Distance(secant.logit)) return true;
  p.x = secant.x;
  p.currentValue = secant.value;
  p.currentLogit = secant.logit;
  return true;
}

std::int32_t Solver::Solve() {
  if (p.value == nullptr || p.scale < 0 || p.scale > 2) return 1;
  p.converged = false;
  p.target = *p.value;
  p.targetLogit = Logit(p.target);
  p.tolerance = std::fmax(kRootOfRounding, p.tolerance);
  if (!StartFromGuess() || !(p.haveBracket != 0 ? EvaluateBracket() : FindBracket())) return result;

  before = {p.belowX, p.belowValue, p.belowLogit};
  last = {p.aboveX, p.aboveValue, p.aboveLogit};
  for (int step = 0; step < kMostSteps; ++step) {
    if (!Step()) return result;
  }
  End(1);
  return result;
}

}  // namespace
}  // namespace zolt

std::int32_t zquant(QuantProblem* problem) { return zolt::Solver(*problem).Solve(); }
