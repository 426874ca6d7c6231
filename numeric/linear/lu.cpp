/*
 * Solves square linear systems and computes determinants by Gaussian elimination with scaled
 * partial pivoting. Both entry points wrap the caller's matrix and work area in an `LuMatrix`,
 * factorize in place, and then substitute or read the pivots. The work area holds three vectors of
 * n doubles followed by n 32-bit row numbers. The factors and the row numbers outlive the call, so
 * a later call can solve for other right-hand sides as long as both areas are unchanged.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"
#include "numeric/precision.h"

using std::int32_t;
using std::int64_t;

namespace {

constexpr double kSmallestPivot = 5.684341886080804e-14;
constexpr double kHugePivot = 1.3407807929943e154;
constexpr double kTinyPivot = 1.491668147e-154;
constexpr double kMissingM = zolt::MissingOfRank(2 + 'M' - 'A');

constexpr int32_t kZeroRow = 1;
constexpr int32_t kNoPivot = 2;
constexpr int32_t kNoLastPivot = 3;
constexpr int32_t kOverflow = 100;

// LU factorization in which rows stay in place: only `order`, the row of each pivot, is permuted. The
// multipliers replace the eliminated elements.
class LuMatrix {
 public:
  LuMatrix(double* matrix, int64_t size, double* work)
      : a(matrix),
        n(size),
        y(work),
        column(work + n),
        scale(column + n),
        order(reinterpret_cast<int32_t*>(scale + n)) {}

  double* PivotRow(int64_t k) const { return a + order[k] * n; }
  double Pivot(int64_t k) const { return PivotRow(k)[k]; }

  // `sign` is the sign of the permutation.
  int32_t Factorize(int32_t& sign) {
    bool zeroRow = false;
    for (int32_t i = 0; i < n; ++i) {
      // Scaling makes the choice of pivots independent of the units of a row. Of the rows (1000,
      // 2000) and (1, 1), the second supplies the first pivot, since the scaled sizes are 0.5 and
      // 1. A row of zeros gets scale 0 to avoid dividing by 0.
      const double largest = zvamx(a + i * n, n);
      order[i] = i;
      scale[i] = largest == 0 ? 0 : 1 / largest;
      zeroRow |= largest == 0;
    }
    sign = 1;
    for (int32_t k = 0; k < n; ++k) {
      const int64_t best = FindPivot(k);
      // `best` has the largest scaled size, so no remaining row can do better. The matrix stays
      // partly eliminated.
      if (ScaledSize(best, k) < kSmallestPivot) return k == n - 1 ? kNoLastPivot : kNoPivot;
      if (best != k) {
        std::swap(order[k], order[best]);
        sign = -sign;
      }
      Eliminate(k);
      zolt::CheckBetweenSteps(n);
    }
    return zeroRow ? kZeroRow : 0;
  }

  void Solve(double* b, int64_t m) const {
    for (int64_t system = 0; system < m; ++system) {
      for (int64_t i = 0; i < n; ++i) column[i] = b[i * m + system];
      // Forward substitution. The 1 on the diagonal of L isn't stored, so nothing is divided here.
      for (int64_t j = 0; j < n; ++j) y[j] = column[order[j]] - hzvdot11(PivotRow(j), y, j);
      // Back substitution in place: beyond j, y already contains the solution.
      for (int64_t j = n - 1; j >= 0; --j) {
        const double* row = PivotRow(j);
        y[j] = (y[j] - hzvdot11(row + j + 1, y + j + 1, n - j - 1)) / row[j];
      }
      for (int64_t j = 0; j < n; ++j) b[j * m + system] = y[j];
    }
  }

 private:
  double ScaledSize(int64_t position, int64_t k) const {
    return std::abs(PivotRow(position)[k]) * scale[order[position]];
  }

  int64_t FindPivot(int64_t k) const {
    int64_t best = k;
    for (int64_t position = k + 1; position < n; ++position) {
      if (ScaledSize(position, k) > ScaledSize(best, k)) best = position;
    }
    return best;
  }

  void Eliminate(int64_t k) {
    const double* pivotRow = PivotRow(k);
    for (int64_t position = k + 1; position < n; ++position) {
      double* row = PivotRow(position);
      // The multiplier takes the place of the element that becomes 0. With the pivot row (2, 4),
      // the row (1, 5) turns into (0.5, 3).
      row[k] /= pivotRow[k];
      hzvxay11(-row[k], row + k + 1, pivotRow + k + 1, n - k - 1);
    }
  }

  double* a;
  int64_t n;
  double *y, *column, *scale;
  int32_t* order;
};

// Returns a nonzero status if the determinant is too large.
int32_t StoreDeterminant(const LuMatrix& lu, int32_t n, int32_t sign, double& determinant) {
  const auto overflow = [&] {
    determinant = std::numeric_limits<double>::max();
    return kOverflow;
  };
  // Adds logarithms because a product of pivots could overflow halfway even if the determinant
  // doesn't. Pivots 2 and -3 give log 6 and flip the sign, hence -6.
  double log = 0;
  for (int32_t k = 0; k < n; ++k) {
    const double size = std::abs(lu.Pivot(k));
    if (size > kHugePivot) return overflow();
    if (size < kTinyPivot) {
      determinant = 0;
      return 0;
    }
    log += std::log(size);
    if (lu.Pivot(k) < 0) sign = -sign;
  }
  if (log > zolt::kLargestLog) return overflow();
  determinant = sign * std::exp(log);
  return 0;
}

}  // namespace

// Mode 2 stores the determinant in `*b`, or 0 if there is a status. Modes other than 0 and 2 skip
// the factorization and need `a` and `work` as an earlier call left them.
int32_t zrecsol(double* a, double* b, int32_t n, int32_t m, double* work, int32_t mode) {
  constexpr int32_t kFactorizeAndSolve = 0, kDeterminant = 2;
  LuMatrix lu(a, n, work);
  if (mode == kFactorizeAndSolve || mode == kDeterminant) {
    int32_t sign;
    const int32_t status = lu.Factorize(sign);
    if (mode == kDeterminant) {
      if (status == 0) return StoreDeterminant(lu, n, sign, *b);
      *b = 0;
    }
    if (status != 0) return status;
  }
  lu.Solve(b, m);
  return 0;
}

int32_t getLogDeterminant(double* a, double* signAndLog, int32_t n, double* work) {
  LuMatrix lu(a, n, work);
  int32_t sign;
  const int32_t status = lu.Factorize(sign);
  if (status != 0) {
    signAndLog[0] = 0;
    signAndLog[1] = kMissingM;
    return status;
  }
  // Without a final exponential, determinants beyond the range of a double still have a result.
  double log = 0;
  for (int32_t k = 0; k < n; ++k) {
    log += std::log(std::abs(lu.Pivot(k)));
    if (lu.Pivot(k) < 0) sign = -sign;
  }
  signAndLog[0] = sign;
  signAndLog[1] = log;
  return 0;
}
