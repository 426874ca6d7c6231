#include "numeric/optimize/subspace.h"

#include <cmath>

#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

using std::int32_t;
using std::int64_t;

namespace zolt {

Subspace::Subspace(const Variables& itsVariables, int64_t count, int64_t pairs)
    : variables(itsVariables),
      m(pairs),
      N11(PackedRow(m)),
      N22(PackedRow(m)),
      N21(m * m),
      K11(PackedRow(m)),
      K12(m * m),
      K22(PackedRow(m)),
      direction(count) {}

void Subspace::Follow(const LimitedMemory& memory, const FreeSet& set, bool hasNewPair) {
  if (hasNewPair) MakeNewRowsAndColsOfBlocksOfK(memory, set);
  if (set.hasChanged) ModifyTheBlocksOfK(memory, set, memory.Pairs() - hasNewPair);
  if (hasNewPair || set.hasChanged) isFactored = false;
}

void Subspace::MakeNewRowsAndColsOfBlocksOfK(const LimitedMemory& memory, const FreeSet& set) {
  if (memory.DroppedOldest()) {
    DropFirst(N11, m);
    DropFirst(N22, m);
    for (int64_t i = 1; i < m; ++i) std::copy_n(&N21[i * m + 1], m - 1, &N21[(i - 1) * m]);
  }
  const int64_t newest = memory.Pairs() - 1;
  const double *s = memory.S(newest), *y = memory.Y(newest);
  const std::vector<double> sums =
      variables.AddUp(4 * (newest + 1), [&](Variables::Chunk chunk, double* its) {
        const VariableList::Part free = set.free.In(chunk), bound = set.bound.In(chunk);
        for (int64_t j = 0; j <= newest; ++j) {
          *its++ = free.Dot(y, memory.Y(j));
          *its++ = bound.Dot(s, memory.S(j));
          *its++ = bound.Dot(s, memory.Y(j));
          *its++ = free.Dot(memory.S(j), y);
        }
      });
  const double* sum = sums.data();
  for (int64_t j = 0; j <= newest; ++j) {
    N11[PackedRow(newest) + j] = *sum++;
    N22[PackedRow(newest) + j] = *sum++;
    N21[newest * m + j] = *sum++;
    N21[j * m + newest] = *sum++;
  }
}

void Subspace::ModifyTheBlocksOfK(const LimitedMemory& memory, const FreeSet& set, int64_t olderPairs) {
  // The contribution of changed variables: free ones gain it and bound ones lose it.
  const int64_t count = 2 * PackedRow(olderPairs) + olderPairs * olderPairs;
  const std::vector<double> gains = variables.AddUp(count, [&](Variables::Chunk chunk, double* its) {
    const VariableList::Part entered = set.entered.In(chunk), left = set.left.In(chunk);
    const auto add = [&](const double* a, const double* b) { *its++ = entered.Dot(a, b) - left.Dot(a, b); };
    for (int64_t i = 0; i < olderPairs; ++i) {
      for (int64_t j = 0; j <= i; ++j) {
        add(memory.Y(i), memory.Y(j));
        add(memory.S(i), memory.S(j));
      }
      for (int64_t j = 0; j < olderPairs; ++j) add(memory.S(i), memory.Y(j));
    }
  });
  const double* gain = gains.data();
  for (int64_t i = 0; i < olderPairs; ++i) {
    for (int64_t j = 0; j <= i; ++j) {
      N11[PackedRow(i) + j] += *gain++;
      N22[PackedRow(i) + j] -= *gain++;
    }
    for (int64_t j = 0; j < olderPairs; ++j, ++gain) N21[i * m + j] += i <= j ? *gain : -*gain;
  }
}

bool Subspace::Factor(const LimitedMemory& memory) {
  if (isFactored) return true;
  const int64_t pairs = memory.Pairs();
  zvscl11(1 / memory.Theta(), K11.data(), N11.data(), PackedRow(pairs));
  zvscl11(memory.Theta(), K22.data(), N22.data(), PackedRow(pairs));
  for (int64_t i = 0; i < pairs; ++i) {
    K11[PackedRow(i) + i] += memory.Curvature(i);
    for (int64_t j = 0; j < pairs; ++j) K12[i * pairs + j] = j < i ? -N21[i * m + j] : N21[i * m + j];
  }
  Block2Record record{pairs, pairs, K11.data(), K12.data(), K22.data(), 1e-12};
  isFactored = Block2SymmetricFactor(&record) == 0;
  return isFactored;
}

void Subspace::Minimize(const LimitedMemory& memory, const FreeSet& set, const VariableBounds& box,
                        const double* x, const double* g, const double* c, double* z) {
  const int64_t pairs = memory.Pairs(), count = set.free.Size();
  const double theta = memory.Theta();
  double* r = direction.data();

  // The negative gradient of the model at the Cauchy point.
  for (int64_t i = 0; i < count; ++i) {
    const int64_t k = set.free[i];
    r[i] = -theta * (z[k] - x[k]) - g[k];
  }
  work.resize(2 * pairs);
  memory.MultiplyByInverseM(c, work.data());
  work = variables.AddUp(2 * pairs, [&](Variables::Chunk chunk, double* its) {
    const VariableList::Part free = set.free.In(chunk);
    for (int64_t j = 0; j < pairs; ++j) {
      free.AddToSelected(work[j], r, memory.Y(j));
      free.AddToSelected(theta * work[pairs + j], r, memory.S(j));
    }
    for (int64_t j = 0; j < pairs; ++j) {
      its[j] = free.DotSelected(memory.Y(j), r);
      its[pairs + j] = theta * free.DotSelected(memory.S(j), r);
    }
  });

  // The direction to the minimizer.
  const Block2Record record{pairs, pairs, K11.data(), K12.data(), K22.data(), 0};
  Block2SymmetricSolve(&record, work.data());
  for (const Variables::Chunk chunk : variables.chunks) {
    const VariableList::Part free = set.free.In(chunk);
    for (int64_t j = 0; j < pairs; ++j) {
      free.AddToSelected(work[j] / theta, r, memory.Y(j));
      free.AddToSelected(work[pairs + j], r, memory.S(j));
    }
  }
  zvscl11(1 / theta, r, r, count);
  Move(set, box, z);
}

void Subspace::Move(const FreeSet& set, const VariableBounds& box, double* z) const {
  struct Limit {
    double fraction = 1;
    int64_t blocking = -1;
  };
  const double* const r = direction.data();
  std::vector<Limit> limits;  // of the chunks
  double least = 1;
  for (const Variables::Chunk chunk : variables.chunks) {
    const VariableList::Part free = set.free.In(chunk);
    Limit limit;
    for (int64_t i = free.position; i < free.position + free.size; ++i) {
      const int64_t k = set.free[i];
      const double distance =
          r[i] < 0 ? std::min(0.0, box.Lower(k) - z[k]) : std::max(0.0, box.Upper(k) - z[k]);
      if (!(std::abs(limit.fraction * r[i]) <= std::abs(distance))) limit = {distance / r[i], i};
    }
    limits.push_back(limit);
    if (limit.fraction < least || std::isnan(limit.fraction)) least = limit.fraction;
  }
  least = variables.Least(least);
  for (const Variables::Chunk chunk : variables.chunks) set.free.In(chunk).AddSelected(least, z, r);
  for (const auto& [fraction, blocking] : limits) {
    if (blocking < 0 || fraction > least) continue;
    const int64_t k = set.free[blocking];
    z[k] = r[blocking] < 0 ? box.Lower(k) : box.Upper(k);
  }
}

}  // namespace zolt

int32_t Block2SymmetricFactor(zolt::Block2Record* record) {
  auto& [size1, size2, A11, A12, A22, eps] = *record;
  if (CholDec(A11, size1, eps) != 0) return 1;
  for (int64_t j = 0; j < size2; ++j) {
    CholSol(A11, static_cast<int32_t>(size1), A12 + j * size1, 1);
    for (int64_t i = 0; i <= j; ++i) {
      A22[zolt::PackedRow(j) + i] += hzvdot11(A12 + i * size1, A12 + j * size1, size1);
    }
  }
  return CholDec(A22, size2, eps);
}

int32_t Block2SymmetricSolve(const zolt::Block2Record* record, double* w) {
  const auto& [size1, size2, A11, A12, A22, eps] = *record;
  const auto n1 = static_cast<int32_t>(size1), n2 = static_cast<int32_t>(size2);
  double *w1 = w, *w2 = w + size1;
  CholSol(A11, n1, w1, 1);
  if (hzdgemv(0, size2, size1, -1, A12, size1, w1, 1, 1, w2, 1) != 0) return 1;
  CholSol(A22, n2, w2, 3);
  if (hzdgemv(1, size2, size1, -1, A12, size1, w2, 1, -1, w1, 1) != 0) return 1;
  CholSol(A11, n1, w1, 2);
  return 0;
}
