/*
 * Factors symmetric matrices in place into a lower triangle times its transpose, solves systems
 * with the factor and inverts it. Triangles are packed by rows. Each row is computed from the
 * finished rows above it, so factoring and inverting must go from the top down. The solvers
 * overwrite the right-hand side with the solution.
 */
#include <algorithm>
#include <cmath>

#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

using std::int32_t;
using std::int64_t;
using zolt::PackedRow;

// Computes row j of the factor from the finished rows above. Returns what is left of the diagonal
// element before the square root, even if the pivot becomes 0.
double zchol(int32_t j, double* packed, double tolerance) {
  if (j < 0) return 0;
  double* row = packed + PackedRow(j);
  for (int32_t k = 0; k < j; ++k) {
    const double* other = packed + PackedRow(k);
    row[k] = other[k] == 0 ? 0 : (row[k] - hzinner(other, row, k)) / other[k];
  }
  const double rest = row[j] - hzinner(row, row, j);
  row[j] = rest <= tolerance ? 0 : std::sqrt(rest);
  return rest;
}

int32_t CholDec(double* packed, int64_t n, double eps) {
  for (int32_t j = 0; j < n; ++j) {
    // Taken before zchol overwrites the diagonal. A column of zeros has tolerance 0 and remainder
    // 0, so it passes the strict comparison below and gets pivot 0.
    const double tolerance = eps * packed[PackedRow(j) + j];
    if (zchol(j, packed, tolerance) < tolerance) return 1;
    zolt::CheckBetweenSteps(j);
  }
  return 0;
}

bool zolt::FactorDefinite(std::vector<double>& packed, std::size_t n, const PackedShape& shape) {
  constexpr double kSmallest = 1e-13;
  if (!std::ranges::all_of(packed, [](double value) { return std::isfinite(value); })) return false;
  const int32_t size = static_cast<int32_t>(n), apart = shape.apart.count;
  for (int32_t j = 0; j < apart; ++j) {
    if (!(packed[static_cast<std::size_t>(j)] > 0)) return false;
    packed[static_cast<std::size_t>(j)] = std::sqrt(packed[static_cast<std::size_t>(j)]);
  }
  for (int32_t j = apart; j < size; ++j) {
    double* const row = packed.data() + shape.Row(j);
    const double tolerance = kSmallest * row[j];
    // Columns that are apart have no products with each other, so nothing has to be subtracted
    // before the division.
    for (int32_t k = 0; k < apart; ++k) row[k] /= packed[static_cast<std::size_t>(k)];
    for (int32_t k = apart; k < j; ++k) {
      const double* const other = packed.data() + shape.Row(k);
      row[k] = (row[k] - hzinner(other, row, k)) / other[k];
    }
    const double rest = row[j] - hzinner(row, row, j);
    // The negated comparisons also reject NaN.
    if (!(rest > tolerance) || !(rest > 0)) return false;
    row[j] = std::sqrt(rest);
    CheckBetweenSteps(j);
  }
  return true;
}

void zolt::SolveFactored(const std::vector<double>& factor, std::vector<double>& b,
                         const PackedShape& shape) {
  const int64_t n = std::ssize(b);
  double* const x = b.data();
  const auto rowOf = [&](int64_t i) { return factor.data() + shape.Row(i); };
  // Columns that are apart have no elements before their own one.
  const auto before = [&](int64_t i) { return i < shape.apart.count ? 0 : i; };
  const auto own = [&](int64_t i) { return rowOf(i)[before(i)]; };
  for (int64_t i = 0; i < n; ++i) x[i] = (x[i] - hzvdot11(rowOf(i), x, before(i))) / own(i);
  // Solves with the transposed factor, removing each finished x[i] from the elements before it.
  // For the rows (2), (1, 2) and b = (6, 7) the first loop gives (3, 2) and this one (1, 1).
  for (int64_t i = n; i-- > 0;) {
    x[i] /= own(i);
    hzvxay11(-x[i], x, rowOf(i), before(i));
  }
}

void zchol2(int32_t n, const double* l, double* b) {
  for (int32_t k = 0; k < n; ++k) {
    const double* row = l + PackedRow(k);
    b[k] = row[k] == 0 ? 0 : (b[k] - hzinner(row, b, k)) / row[k];
  }
}

void zbaksub(int32_t n, const double* l, double* b) {
  for (int32_t i = n - 1; i >= 0; --i) {
    const double* row = l + PackedRow(i);
    b[i] = row[i] == 0 ? 0 : b[i] / row[i];
    hzvxay11(-b[i], b, row, i);
  }
}

// Mode 1 solves with the factor, 2 with its transpose, and 3 with one after the other, which
// solves the whole system.
int32_t CholSol(const double* l, int32_t n, double* b, int32_t mode) {
  if (mode & 1) zchol2(n, l, b);
  if (mode & 2) zbaksub(n, l, b);
  return 0;
}

// Returns 1 at the first pivot within the tolerance; the rows above it are inverted by then.
// `work` needs n - 1 elements.
int32_t zinvlo(double* l, int32_t n, double* work, double tolerance) {
  for (int32_t i = 0; i < n; ++i) {
    double* row = l + PackedRow(i);
    const double pivot = row[i];
    if (std::abs(pivot) <= tolerance) return 1;
    std::fill_n(work, i, 0.0);
    for (int32_t k = 0; k < i; ++k) hzvxay11(row[k], work, l + PackedRow(k), k + 1);
    // The rows (2), (1, 2) become (0.5), (-0.25, 0.5): work[0] is 1 * 0.5, multiplied by -1 / 2.
    zvscl11(-1 / pivot, row, work, i);
    row[i] = 1 / pivot;
    zolt::CheckBetweenSteps(i);
  }
  return 0;
}
