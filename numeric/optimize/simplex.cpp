#include "numeric/optimize/simplex.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/missing.h"

namespace zolt {

bool SimplexSearch::Evaluate(Corner& corner) {
  for (std::size_t i = 0; i < corner.x.size() && !limits.lower.empty(); ++i) {
    corner.x[i] = std::max(limits.lower[i], std::min(corner.x[i], limits.upper[i]));
  }
  ++evaluations;
  if (!function(corner.x, corner.value)) return false;
  if (std::isnan(corner.value)) corner.value = std::numeric_limits<double>::infinity();
  return true;
}

// Creates a new simplex around the best corner, with a corner for each variable.
bool SimplexSearch::Surround() {
  corners.resize(1);
  for (std::size_t i = 0; i < corners.front().x.size(); ++i) {
    Corner corner = corners.front();
    const double step = 0.1 * std::max(std::abs(corner.x[i]), 1.0);
    const bool hasRoom = limits.upper.empty() || corner.x[i] + step <= limits.upper[i];
    corner.x[i] += hasRoom ? step : -step;
    if (!Evaluate(corner)) return false;
    corners.push_back(std::move(corner));
  }
  std::ranges::stable_sort(corners, {}, &Corner::value);
  return true;
}

// A point on the line from the worst corner through the centroid of the other corners.
SimplexSearch::Corner SimplexSearch::Along(double factor) const {
  const std::size_t n = corners.size() - 1;
  Corner corner{std::vector<double>(n), 0};
  for (std::size_t i = 0; i < n; ++i) {
    double middle = 0;
    for (std::size_t k = 0; k < n; ++k) middle += corners[k].x[i] / static_cast<double>(n);
    corner.x[i] = middle + factor * (middle - corners.back().x[i]);
  }
  return corner;
}

bool SimplexSearch::Shrink() {
  const double share = 1 - 1 / std::max(static_cast<double>(corners.size() - 1), 2.0);
  for (std::size_t k = 1; k < corners.size(); ++k) {
    for (std::size_t i = 0; i < corners[k].x.size(); ++i) {
      corners[k].x[i] = corners[0].x[i] + share * (corners[k].x[i] - corners[0].x[i]);
    }
    if (!Evaluate(corners[k])) return false;
  }
  return true;
}

bool SimplexSearch::Move() {
  const double n = std::max(static_cast<double>(corners.size() - 1), 2.0);
  const double worst = corners.back().value, second = corners[corners.size() - 2].value;
  Corner moved = Along(1);
  if (!Evaluate(moved)) return false;
  if (moved.value < corners.front().value) {
    Corner further = Along(1 + 2 / n);
    if (!Evaluate(further)) return false;
    if (further.value < moved.value) moved = std::move(further);
  } else if (!(moved.value < second)) {
    const double share = 0.75 - 0.5 / n;
    Corner nearer = Along(moved.value < worst ? share : -share);
    if (!Evaluate(nearer)) return false;
    if (!(nearer.value < std::min(moved.value, worst))) {
      if (!Shrink()) return false;
      std::ranges::stable_sort(corners, {}, &Corner::value);
      return true;
    }
    moved = std::move(nearer);
  }
  corners.pop_back();
  const auto place = std::ranges::upper_bound(corners, moved.value, {}, &Corner::value);
  corners.insert(place, std::move(moved));
  return true;
}

bool SimplexSearch::IsFlat() const {
  const double best = corners.front().value, worst = corners.back().value;
  return worst - best <= limits.value * std::max(std::abs(best), limits.value);
}

void SimplexSearch::Report() {
  const double before = steps.empty() ? kMissing : steps.back().value;
  steps.push_back({static_cast<std::int32_t>(steps.size()),
                   evaluations - std::exchange(reported, evaluations), Value(),
                   steps.empty() ? kMissing : Value() - before, kMissing});
}

NewtonSearch::End SimplexSearch::Run(std::vector<double> start) {
  corners.assign(1, {std::move(start), 0});
  if (!Evaluate(corners.front())) return NewtonSearch::kTooLate;
  if (!std::isfinite(Value())) return NewtonSearch::kNoValue;
  Report();
  if (corners.front().x.empty()) return NewtonSearch::kValueConverged;
  if (!Surround()) return NewtonSearch::kTooLate;
  // A flat simplex may have lost a dimension: the search ends only if a new one finds nothing better.
  for (double arrived = std::numeric_limits<double>::infinity();;) {
    if (std::cmp_greater(steps.size(), limits.mostSteps) || evaluations >= limits.mostEvaluations) {
      return NewtonSearch::kTooManySteps;
    }
    if (IsFlat()) {
      if (arrived - Value() <= limits.value * std::max(std::abs(Value()), limits.value)) {
        return NewtonSearch::kValueConverged;
      }
      arrived = Value();
      if (!Surround()) return NewtonSearch::kTooLate;
    } else if (!Move()) {
      return NewtonSearch::kTooLate;
    }
    Report();
  }
}

}  // namespace zolt
