// The second half of an L-BFGS-B iteration: minimizes the quadratic model over the variables that are free at
// the Cauchy point.
#pragma once

#include <cstdint>
#include <vector>

#include "host/api/export.h"
#include "numeric/optimize/box.h"
#include "numeric/optimize/limited_memory.h"

namespace zolt {

// A symmetric matrix of four blocks, K = [-A11 -B; -B' A22], or its factors. A11 and A22 are positive
// definite, and A12 has a row for each column of B.
struct Block2Record {
  std::int64_t size1, size2;
  double* A11;  // packed
  double* A12;  // size2 rows of size1
  double* A22;  // packed
  double eps;   // smallest pivot relative to the diagonal
};

// The minimization over the free variables, with the sums over them that it updates from iteration to
// iteration.
class Subspace {
 public:
  Subspace(const Variables& itsVariables, std::int64_t count, std::int64_t pairs);

  // Updates the sums for changes of the memory and the free set. Must be called in every iteration with
  // pairs, even without free variables, because the sums are updated incrementally.
  void Follow(const LimitedMemory& memory, const FreeSet& set, bool hasNewPair);
  // Factorizes K unless its factors are valid. Returns false if it is singular.
  bool Factor(const LimitedMemory& memory);

  // Moves the free variables from the Cauchy point z to the minimizer of the model, or as far towards it as
  // the bounds allow. `c` is W'(z - x).
  void Minimize(const LimitedMemory& memory, const FreeSet& set, const VariableBounds& box, const double* x,
                const double* g, const double* c, double* z);

 private:
  void MakeNewRowsAndColsOfBlocksOfK(const LimitedMemory& memory, const FreeSet& set);
  void ModifyTheBlocksOfK(const LimitedMemory& memory, const FreeSet& set, std::int64_t olderPairs);
  // Moves z along `direction`, which has an element for each free variable.
  void Move(const FreeSet& set, const VariableBounds& box, double* z) const;

  const Variables& variables;
  std::int64_t m;
  // Packed sums y'y over free and s's over bound variables; s'y over bound variables below the diagonal and
  // over free ones on and above it.
  std::vector<double> N11, N22, N21;
  std::vector<double> K11, K12, K22;
  bool isFactored = false;
  std::vector<double> direction, work;
};

}  // namespace zolt

// Factorizes K in place; returns 1 if a pivot is too small.
ZOLT_EXPORT std::int32_t Block2SymmetricFactor(zolt::Block2Record* record);
// Replaces w by the solution of K v = w, with the factors. Returns 0.
ZOLT_EXPORT std::int32_t Block2SymmetricSolve(const zolt::Block2Record* record, double* w);
