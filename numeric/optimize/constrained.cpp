#include "numeric/optimize/constrained.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <utility>

#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

using Vector = std::vector<double>;

double Times(const Vector& a, const Vector& b) {
  return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

Vector TimesPacked(const Vector& packed, const Vector& v) {
  Vector product;
  for (std::int64_t i = 0; i < std::ssize(v); ++i) {
    product.push_back(zvdots1(packed.data() + PackedRow(i), i, v.data(), std::ssize(v)));
  }
  return product;
}

Vector Solve(const Vector& factor, Vector b) {
  (void)CholSol(factor.data(), static_cast<std::int32_t>(b.size()), b.data(), 3);
  return b;
}

double LargestOf(const Vector& v) {
  double largest = 0;
  for (const double value : v) largest = std::max(largest, std::abs(value));
  return largest;
}

// Active-set method: solves the problem with the active constraints as equations, and changes the set until
// releasing no constraint would decrease the function.
class ActiveSet {
 public:
  ActiveSet(const Vector& itsG, const Vector& itsH, const LinearConstraints& itsConstraints,
            const Vector& itsX)
      : g(itsG), h(itsH), factor(itsH), constraints(itsConstraints), x(itsX), d(x.size()) {
    (void)FactorDefinite(factor, x.size());
    for (std::size_t i = 0; i < constraints.equalities; ++i) Add(i);
  }

  Vector Minimize() {
    const std::size_t mostSteps = 50 * (constraints.rows.size() + 2);
    for (std::size_t step = 0; step < mostSteps; ++step) {
      CheckInterruption();  // steps are slow if there are many constraints
      Vector slope = TimesPacked(h, d), p;
      std::ranges::transform(slope, g, slope.begin(), std::plus());
      const Vector forces = Forces(slope, p);
      if (LargestOf(p) <= kRounding * (LargestOf(d) + LargestOf(x) + free)) {
        std::size_t worst = active.size();
        for (std::size_t i = constraints.equalities; i < active.size(); ++i) {
          if (forces[i] < (worst < active.size() ? forces[worst] : -kTiny * LargestOf(slope))) worst = i;
        }
        if (worst == active.size()) break;
        active.erase(active.begin() + static_cast<std::ptrdiff_t>(worst));
        continue;
      }
      Move(p);
    }
    return d;
  }
  const std::vector<std::size_t>& Active() const { return active; }

 private:
  static constexpr double kTiny = 1e-12, kRounding = 1e-14;

  // Ignores equations that depend linearly on active ones.
  void Add(std::size_t row) {
    active.push_back(row);
    Vector products = Products();
    if (!FactorDefinite(products, active.size())) active.pop_back();
  }
  Vector Products() const {  // of the active rows, with the metric of H
    Vector products;
    for (std::size_t i = 0; i < active.size(); ++i) {
      const Vector solved = Solve(factor, Row(i));
      for (std::size_t j = 0; j <= i; ++j) products.push_back(Times(Row(j), solved));
    }
    return products;
  }
  const Vector& Row(std::size_t i) const { return constraints.rows[active[i]].a; }

  // The step to the minimum subject to the active rows, and the Lagrange multiplier of each.
  Vector Forces(const Vector& slope, Vector& p) {
    p = Solve(factor, slope);
    free = LargestOf(p);
    Vector forces;
    for (std::size_t i = 0; i < active.size(); ++i) forces.push_back(Times(Row(i), p));
    if (!active.empty()) {
      Vector products = Products();
      (void)FactorDefinite(products, active.size());
      forces = Solve(products, forces);
    }
    Vector rest = slope;
    for (std::size_t i = 0; i < active.size(); ++i) {
      for (std::size_t j = 0; j < rest.size(); ++j) rest[j] -= forces[i] * Row(i)[j];
    }
    p = Solve(factor, rest);
    for (double& value : p) value = -value;
    return forces;
  }

  void Move(const Vector& p) {
    double fraction = 1;
    std::size_t blocking = constraints.rows.size();
    for (std::size_t i = constraints.equalities; i < constraints.rows.size(); ++i) {
      const auto& [a, b] = constraints.rows[i];
      const double fall = Times(a, p);
      if (fall >= -kTiny * LargestOf(a) * LargestOf(p) || std::ranges::count(active, i) > 0) continue;
      const double allowed = std::max(Times(a, x) + Times(a, d) - b, 0.0) / -fall;
      if (allowed < fraction) fraction = allowed, blocking = i;
    }
    for (std::size_t i = 0; i < d.size(); ++i) d[i] += fraction * p[i];
    if (blocking < constraints.rows.size()) Add(blocking);
  }

  const Vector &g, &h;
  Vector factor;
  const LinearConstraints& constraints;
  const Vector& x;
  Vector d;
  std::vector<std::size_t> active;
  double free = 0;  // length of the step without constraints
};

}  // namespace

Vector MinimizeQuadratic(const Vector& g, const Vector& h, const LinearConstraints& constraints,
                         const Vector& x, std::vector<std::size_t>* held) {
  ActiveSet set(g, h, constraints, x);
  Vector d = set.Minimize();
  if (held) *held = set.Active();
  return d;
}

// Adds a variable for the fraction of the constraint violation at x, so that the constraints hold initially;
// then minimizes it to 0.
std::optional<Vector> FindFeasible(const Vector& x, const LinearConstraints& constraints) {
  const std::size_t n = x.size();
  LinearConstraints wider = constraints;
  double largest = 0;
  for (std::size_t i = 0; i < wider.rows.size(); ++i) {
    auto& [a, b] = wider.rows[i];
    const double lack = b - Times(a, x);
    a.push_back(i < constraints.equalities ? lack : std::max(lack, 0.0));
    largest = std::max(largest, std::abs(a.back()));
  }
  if (largest == 0) return x;
  wider.rows.push_back({Vector(n + 1), 0});
  wider.rows.back().a.back() = 1;
  Vector start = x, g(n + 1), h(PackedPlace(n + 1, 0));
  start.push_back(1);
  g.back() = 1e6 * std::max(largest * largest, 1.0);  // more important than any distance
  for (std::size_t i = 0; i <= n; ++i) h[PackedPlace(i, i)] = 1;
  const Vector d = MinimizeQuadratic(g, h, wider, start);
  if (1 + d.back() > 1e-9) return {};
  Vector allowed = x;
  for (std::size_t i = 0; i < n; ++i) allowed[i] += d[i];
  return allowed;
}

bool ConstrainedSearch::IsActive(std::size_t row) const {
  const auto& [a, b] = constraints.rows[row];
  double size = std::abs(b);
  for (std::size_t i = 0; i < a.size(); ++i) size = std::max(size, std::abs(a[i] * x[i]));
  return std::abs(Times(a, x) - b) <= 1e-8 * std::max(size, 1e-8);
}

// Solves for the Lagrange multipliers, too, so that the function may be flat across the constraints.
Vector ConstrainedSearch::Inverse() const {
  const std::size_t n = x.size();
  std::vector<const Vector*> active;
  for (std::size_t i = 0; i < constraints.rows.size(); ++i) {
    if (i < constraints.equalities || IsActive(i)) active.push_back(&constraints.rows[i].a);
  }
  const std::size_t order = n + active.size();
  Vector scale(n), equations(order * order), solution(order * n), work(4 * order);
  for (std::size_t i = 0; i < n; ++i) {
    const double own = std::abs(here.hessian[PackedPlace(i, i)]);
    scale[i] = own > 0 ? std::sqrt(own) : 1;
    for (std::size_t j = 0; j <= i; ++j) {
      const double value = here.hessian[PackedPlace(i, j)] / scale[i] / scale[j];
      equations[i * order + j] = equations[j * order + i] = value;
    }
    for (std::size_t k = 0; k < active.size(); ++k) {
      equations[i * order + n + k] = equations[(n + k) * order + i] = (*active[k])[i] / scale[i];
    }
    solution[i * n + i] = 1;
  }
  if (zrecsol(equations.data(), solution.data(), static_cast<std::int32_t>(order),
              static_cast<std::int32_t>(n), work.data(), 0) != 0) {
    return {};
  }
  constexpr double kNothing = 1e-12;
  Vector inverse;
  for (std::size_t i = 0; i < n; ++i) {
    if (!(solution[i * n + i] > -kNothing)) return {};
    for (std::size_t j = 0; j <= i; ++j) inverse.push_back(solution[i * n + j] / scale[i] / scale[j]);
    if (std::abs(solution[i * n + i]) < kNothing) inverse.back() = 0;
  }
  return inverse;
}

// Moves by a fraction of the step if the function is lower there, or higher by at most `slack`.
bool ConstrainedSearch::Try(const Vector& d, double fraction, double slack) {
  Vector next = x;
  for (std::size_t i = 0; i < x.size(); ++i) {
    next[i] += fraction * d[i];
    if (limits.lower.empty()) continue;  // otherwise corrects rounding errors beyond a bound
    next[i] = std::max(limits.lower[i], std::min(next[i], limits.upper[i]));
  }
  std::optional<Values> found = function(next);
  ++evaluations;
  ++sinceStep;
  isTooLate = !found;
  if (isTooLate || IsMissing(found->value) || std::ranges::any_of(found->gradient, IsMissing) ||
      std::ranges::any_of(found->hessian, IsMissing)) {
    return false;
  }
  const double change = steps.empty() ? kMissing : here.value - found->value;
  if (change <= -slack) return false;
  x = std::move(next);
  here = std::move(*found);
  steps.push_back({static_cast<std::int32_t>(steps.size()), std::exchange(sinceStep, 0), here.value, change,
                   LargestOf(here.gradient)});
  return true;
}

double ConstrainedSearch::OwnSize(std::size_t i) const {
  return std::max(std::abs(here.hessian[PackedPlace(i, i)]), leastSize);
}

// Adds a ridge proportional to each diagonal element, and increases it until the matrix is positive definite.
// Returns false if that is impossible.
bool ConstrainedSearch::MakeDefinite(double& ridge, Vector& h) const {
  h = here.hessian;
  for (Vector factor; ridge <= kLargestRidge; ridge = std::max(kFactor * ridge, kLeastRidge)) {
    for (std::size_t i = 0; i < x.size(); ++i) {
      h[PackedPlace(i, i)] = here.hessian[PackedPlace(i, i)] + ridge * OwnSize(i);
    }
    factor = h;
    if (FactorDefinite(factor, x.size())) return true;
  }
  return false;
}

// Increases the second derivatives across active constraints, along which no step leads. Returns false if the
// matrix isn't positive definite in the other directions, either.
bool ConstrainedSearch::RaiseAcrossConstraints(const std::vector<std::size_t>& held, double ridge,
                                               Vector& h) const {
  constexpr double kMost = 1e8, kMore = 100;
  for (double stiffness = 1; stiffness <= kMost && !held.empty(); stiffness *= kMore) {
    h = here.hessian;
    for (std::size_t i = 0; i < x.size(); ++i) h[PackedPlace(i, i)] += ridge * OwnSize(i);
    for (const std::size_t row : held) {
      const Vector& a = constraints.rows[row].a;
      double size = 0;
      for (std::size_t i = 0; i < a.size(); ++i) {
        if (a[i] != 0) size = std::max(size, OwnSize(i) / (a[i] * a[i]));
      }
      for (std::size_t i = 0; i < a.size(); ++i) {
        for (std::size_t j = 0; j <= i; ++j) h[PackedPlace(i, j)] += stiffness * size * a[i] * a[j];
      }
    }
    Vector factor = h;
    if (FactorDefinite(factor, x.size())) return true;
  }
  return false;
}

// Computes the step to the minimum of the quadratic model. Increases the ridge if there is none.
bool ConstrainedSearch::FindStep(double& ridge, Vector& h, Vector& d) const {
  const double wanted = ridge;
  if (!MakeDefinite(ridge, h)) return false;
  std::vector<std::size_t> held;
  d = MinimizeQuadratic(here.gradient, h, constraints, x, &held);
  Vector stiff;
  if (ridge == wanted || !RaiseAcrossConstraints(held, wanted, stiff)) return true;
  ridge = wanted;
  h = std::move(stiff);
  d = MinimizeQuadratic(here.gradient, h, constraints, x);
  return true;
}

// Length relative to the second derivative of each parameter.
double ConstrainedSearch::LengthOf(const Vector& way) const {
  double squares = 0;
  for (std::size_t i = 0; i < way.size(); ++i) squares += OwnSize(i) * way[i] * way[i];
  return std::sqrt(squares);
}

// If the second derivatives vanish in some direction, usually all of its points are equally good, and the one
// closest to 0 is chosen. The function may decrease further from there, as at a saddle point.
bool ConstrainedSearch::LeaveSaddle() {
  Vector h, pull = x, down;
  double ridge = kOpen;
  if (!FindStep(ridge, h, down)) return false;
  if (ridge == kOpen) {
    for (std::size_t i = 0; i < x.size(); ++i) pull[i] *= kOpen * OwnSize(i);
    const Vector d = MinimizeQuadratic(pull, h, constraints, x);
    if (LengthOf(d) <= kFar * LengthOf(x) || !Try(d, 1, kHardly * std::abs(here.value))) return LeaveFlat(h);
    if (!FindStep(ridge, h, down) || ridge == kOpen) return true;
  }
  Vector usual = x;
  for (std::size_t i = 0; i < x.size(); ++i) {
    pull[i] = std::sqrt(OwnSize(i)) * static_cast<double>(i + 1);  // avoids symmetric directions
    if (x[i] == 0) usual[i] = 1;
  }
  for (double far = kFar; far > kNear; far /= 4) {
    const Vector d = MinimizeQuadratic(pull, h, constraints, x);
    if (Try(d, std::min(far * LengthOf(usual) / LengthOf(d), 1.0))) return true;
    for (double& value : pull) value = -value;
  }
  return false;
}

// A function with zero slope and curvature, such as a cubic, may still decrease on one side.
bool ConstrainedSearch::LeaveFlat(const Vector& h) {
  constexpr double kNoBend = 1e-6;
  Vector pull;  // too weak to matter in other directions
  for (std::size_t i = 0; i < x.size(); ++i) {
    pull.push_back(kOpen * std::sqrt(OwnSize(i)) * static_cast<double>(i + 1));
  }
  const double least = std::max(kHardly * std::abs(here.value), leastSize);
  for (double far = kFar; far > kNear; far /= 4) {
    const Vector d = MinimizeQuadratic(pull, h, constraints, x);
    if (Times(d, TimesPacked(here.hessian, d)) > kNoBend * LengthOf(d) * LengthOf(d)) return false;
    double length = 0;
    for (std::size_t i = 0; i < x.size(); ++i) {
      length = std::max(length, std::abs(d[i]) / (x[i] == 0 ? 1 : std::abs(x[i])));
    }
    if (length > 0 && Try(d, std::min(far / length, 1.0), -least)) return true;
    for (double& value : pull) value = -value;
  }
  return false;
}

// The smallest significant size of values and second derivatives, relative to the function at the start, or
// to its slopes if that is 0.
double ConstrainedSearch::LeastSize() const {
  constexpr double kShare = 1e-12;
  double size = std::abs(here.value);
  for (std::size_t i = 0; i < x.size() && here.value == 0; ++i) {
    size = std::max(size, std::abs(here.gradient[i]) * std::max(std::abs(x[i]), 1.0));
  }
  return size > 0 ? std::max(kShare * size, std::numeric_limits<double>::min()) : kShare;
}

NewtonSearch::End ConstrainedSearch::Run(Vector start, Function itsFunction) {
  constexpr int kMostSaddles = 10;
  function = std::move(itsFunction);
  x = std::move(start);
  if (!Try(x, 0)) return isTooLate ? NewtonSearch::kTooLate : NewtonSearch::kNoValue;
  leastSize = LeastSize();
  NewtonSearch::End end = Descend();
  for (int saddles = 0; saddles < kMostSaddles; ++saddles) {
    const double before = here.value;
    const bool hasStopped = end == NewtonSearch::kTooManySteps || end == NewtonSearch::kTooLate;
    if (hasStopped || !LeaveSaddle()) break;
    const NewtonSearch::End next = Descend();
    if (before - here.value > kHardly * std::abs(before)) end = next;  // otherwise no improvement was found
  }
  return end;
}

NewtonSearch::End ConstrainedSearch::Descend() {
  constexpr double kFirstRidge = 1e-4, kSmallRidge = 1e-3;
  constexpr double kNoise = 1e-15;  // relative rounding error of values
  double ridge = 0, lastGain = std::numeric_limits<double>::infinity();
  bool isFreshRidge = true;
  while (std::ssize(steps) <= limits.mostSteps && evaluations < limits.mostEvaluations) {
    // The worse the model's predictions, the smaller its trust region.
    Vector h, d;
    if (!FindStep(ridge, h, d)) return NewtonSearch::kNoBottom;
    const double gain = -Times(here.gradient, d) - Times(d, TimesPacked(h, d)) / 2;
    const double size = std::max(std::abs(here.value), leastSize);
    const bool hasSettled = gain <= limits.gradient * size;
    if (hasSettled && ridge > kSmallRidge && !std::exchange(isFreshRidge, true)) {
      ridge = 0;  // the ridge was needed in a different region
      continue;
    }
    const bool isNear = hasSettled && ridge <= kSmallRidge;
    // Near a minimum each step improves the value much less than the previous one. Otherwise the function
    // decreases forever, though slowly.
    const bool fallsOn = gain > lastGain / 10 && gain > 100 * kNoise * size;
    const auto endNear = fallsOn ? NewtonSearch::kNoBottom : NewtonSearch::kGradientConverged;
    if (!(gain > kNoise * size)) return isNear ? NewtonSearch::kGradientConverged : NewtonSearch::kNoBottom;
    if (!Try(d)) {
      if (isTooLate) return NewtonSearch::kTooLate;
      if (isNear) return endNear;  // only rounding errors remain
      ridge = std::max(kFactor * ridge, kFirstRidge);
      continue;
    }
    isFreshRidge = false;
    const double change = steps.back().change;
    if (std::ssize(steps) - 1 < limits.fewestSteps) continue;
    if (isNear && gain <= 1e-3 * limits.gradient * size) return endNear;
    lastGain = gain;
    if (limits.value > 0 && change <= limits.value * size) return NewtonSearch::kValueConverged;
    if (change > gain / 4) ridge = ridge > kLeastRidge ? ridge / kFactor : 0;
  }
  return NewtonSearch::kTooManySteps;
}

}  // namespace zolt
