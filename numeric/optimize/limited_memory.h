// The memory of a limited-memory quasi-Newton method: the last steps s and the corresponding changes y of the
// gradient. They define the Hessian approximation B = theta I - W M W' with W = [Y theta S] (Byrd, Lu,
// Nocedal and Zhu, SIAM Journal on Scientific Computing 16, 1995).
#pragma once

#include <cstdint>
#include <vector>

#include "numeric/optimize/variables.h"

namespace zolt {

class LimitedMemory {
 public:
  LimitedMemory(std::int64_t variables, std::int64_t pairs);

  std::int64_t Pairs() const { return pairs; }
  double Theta() const { return theta; }
  // Pair 0 is the oldest.
  const double* S(std::int64_t pair) const { return steps.data() + Slot(pair) * n; }
  const double* Y(std::int64_t pair) const { return changes.data() + Slot(pair) * n; }
  double Curvature(std::int64_t pair) const { return SY[pair * (pair + 1) / 2 + pair]; }  // s'y, above 0
  // Whether the newest pair has replaced the oldest one.
  bool DroppedOldest() const { return droppedOldest; }

  void Clear();
  // Adds a pair with the product `sy`. If rounding errors make B indefinite, all pairs are dropped.
  void Add(const Variables& variables, const double* s, const double* y, double sy);
  // product = M v, where vectors contain a value for each y, then one for each s.
  void MultiplyByInverseM(const double* v, double* product) const;

 private:
  std::int64_t Slot(std::int64_t pair) const { return (head + pair) % m; }

  std::int64_t n, m;
  std::vector<double> steps, changes;
  std::vector<double> SS, SY;  // packed; S'Y only as its lower triangle
  std::vector<double> T;       // the Cholesky factor of theta S'S + L D^-1 L' with S'Y = L + D + R
  std::int64_t head = 0;       // the slot of pair 0
  std::int64_t pairs = 0;
  double theta = 1;
  bool droppedOldest = false;
};

// Removes the first row and column of a packed triangle.
void DropFirst(std::vector<double>& packed, std::int64_t order);

}  // namespace zolt
