/*
 * Keeps the last m pairs in a ring of slots, together with the small matrices of their products,
 * from which the Hessian approximation is applied. Add stores a pair, extends SS and SY by one
 * row, and factors T, which MultiplyByInverseM then uses to solve a system of two blocks. All
 * divisions by Curvature rely on the caller passing only pairs with a positive sy.
 */
#include "numeric/optimize/limited_memory.h"

#include <algorithm>
#include <cmath>

#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

namespace zolt {

LimitedMemory::LimitedMemory(std::int64_t variables, std::int64_t most)
    : n(variables),
      m(most),
      steps(n * m),
      changes(n * m),
      SS(PackedRow(m)),
      SY(PackedRow(m)),
      T(PackedRow(m)) {}

void LimitedMemory::Clear() {
  pairs = head = 0;
  theta = 1;
  droppedOldest = false;
}

// If the memory is full, the newest pair takes the oldest one's slot: with m = 3 and head 0, head
// becomes 1 and pair 2 goes to slot (1 + 2) % 3 = 0.
void LimitedMemory::Add(const Variables& variables, const double* s, const double* y, double sy) {
  droppedOldest = pairs == m;
  if (droppedOldest) {
    head = Slot(1);
    DropFirst(SS, m);
    DropFirst(SY, m);
  } else {
    ++pairs;
  }
  const std::int64_t newest = pairs - 1;
  std::copy_n(s, n, steps.data() + Slot(newest) * n);
  std::copy_n(y, n, changes.data() + Slot(newest) * n);
  // The pair must be stored already, since S(newest) and Y(newest) take part. One pass gathers the
  // new rows of SS and SY; the last place, whose value is known as sy, holds y'y for theta
  // instead.
  const std::vector<double> products = variables.AddUp(2 * pairs, [&](Variables::Chunk chunk, double* its) {
    const auto [begin, size] = chunk;
    for (std::int64_t j = 0; j < pairs; ++j) {
      its[j] = hzvdot11(S(j) + begin, s + begin, size);
      its[pairs + j] = hzvdot11(Y(j) + begin, (j == newest ? y : s) + begin, size);
    }
  });
  theta = products.back() / sy;
  std::copy_n(products.begin(), pairs, SS.begin() + PackedRow(newest));
  std::copy_n(products.begin() + pairs, newest, SY.begin() + PackedRow(newest));
  SY[PackedRow(newest) + newest] = sy;

  // Theta changes with each pair and scales all of SS, so T is computed anew in full.
  for (std::int64_t j = 0; j < pairs; ++j) {
    const double* left = SY.data() + PackedRow(j);
    for (std::int64_t i = 0; i <= j; ++i) {
      const double* right = SY.data() + PackedRow(i);
      double sum = theta * SS[PackedRow(j) + i];
      for (std::int64_t k = 0; k < i; ++k) sum += left[k] * right[k] / Curvature(k);
      T[PackedRow(j) + i] = sum;
    }
  }
  if (CholDec(T.data(), pairs, 1e-14) != 0) Clear();
}

// Eliminates the y block, solves T pS = vS + L D^-1 vY, then substitutes back for pY. With one
// pair, D = 8 and T = 8, v = (8, 16) gives pS = 2 and pY = -1.
void LimitedMemory::MultiplyByInverseM(const double* v, double* product) const {
  const double *vY = v, *vS = v + pairs;
  double *pY = product, *pS = product + pairs;
  for (std::int64_t i = 0; i < pairs; ++i) {
    pS[i] = vS[i];
    for (std::int64_t k = 0; k < i; ++k) pS[i] += SY[PackedRow(i) + k] * vY[k] / Curvature(k);
  }
  CholSol(T.data(), static_cast<std::int32_t>(pairs), pS, 3);
  for (std::int64_t i = 0; i < pairs; ++i) {
    double sum = -vY[i];
    for (std::int64_t k = i + 1; k < pairs; ++k) sum += SY[PackedRow(k) + i] * pS[k];
    pY[i] = sum / Curvature(i);
  }
}

// Rows move forward in place: a, b c, d e f becomes c, e f. The last row keeps stale values until
// Add overwrites it.
void DropFirst(std::vector<double>& packed, std::int64_t order) {
  for (std::int64_t i = 1; i < order; ++i) {
    std::copy_n(packed.begin() + PackedRow(i) + 1, i, packed.begin() + PackedRow(i - 1));
  }
}

}  // namespace zolt
