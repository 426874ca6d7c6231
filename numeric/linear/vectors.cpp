/*
 * Computes dot products, sums, scaled additions and rank-one updates for plain vectors and for
 * packed symmetric or triangular matrices. Nearly all sums run through SumOver; products with a
 * packed row run through DotLine, which reads the stored row up to the diagonal and then steps
 * down the column. Three functions hand long contiguous vectors to BLAS, each from its own
 * threshold on, and a general matrix-vector product always goes there unless it is trivial.
 * Indices, strides and lengths of vectors aren't checked.
 */
#include "numeric/linear/vectors.h"

#include <cblas.h>

#include <algorithm>
#include <cmath>

#include "host/api/clones.h"
#include "host/api/missing.h"
#include "numeric/linear/sums.h"

using std::int32_t;
using std::int64_t;
using zolt::DotLine;
using zolt::PackedRow;
using zolt::SumOver;

namespace {

// Minimum lengths for which a library call pays off.
constexpr int64_t kLongDot = 500;
// Applies to hzvaxpy, whereas hzvxay11 switches at kLongSum.
constexpr int64_t kLongUpdate = 250;
constexpr int64_t kLongSum = 1000;

}  // namespace

// Only called by name. Not declared in a header, where it would conflict with std::min.
ZOLT_EXPORT int32_t min(int32_t a, int32_t b);
int32_t min(int32_t a, int32_t b) { return std::min(a, b); }

// The order of i and j doesn't matter: (2, 5) and (5, 2) both give 15 + 2 = 17. PackedRow
// calculates with 64 bits, so large rows don't overflow.
int64_t zisub(int32_t i, int32_t j) { return PackedRow(std::max(i, j)) + std::min(i, j); }

// Solves r(r + 1)/2 = position for r and truncates it. Position 17 gives (sqrt(137) - 1)/2 = 5.35,
// thus row 5 and column 17 - 15 = 2. The factor 8.0 makes the product a double, which avoids
// integer overflow.
void zmxun(int32_t position, int32_t* column, int32_t* row) {
  *row = static_cast<int32_t>((std::sqrt(8.0 * position + 1) - 1) / 2);
  *column = static_cast<int32_t>(position - PackedRow(*row));
}

ZOLT_CLONES double hzvdot11(const double* x, const double* y, int64_t n) {
  if (n >= kLongDot) return cblas_ddot(static_cast<int32_t>(n), x, 1, y, 1);
  return SumOver(0, n, [=](int64_t k) { return x[k] * y[k]; });
}

double hzinner(const double* x, const double* y, int32_t n) { return hzvdot11(x, y, n); }

double zvdotj1(const double* x, int64_t stride, const double* y, int64_t n) {
  return SumOver(0, n, [=](int64_t k) { return x[k * stride] * y[k]; });
}

double zvdotp1(const double* x, const int64_t* indices, const double* y, int64_t n) {
  return SumOver(0, n, [=](int64_t k) { return x[indices[k]] * y[k]; });
}

double zvdotpp(const double* x, const int64_t* xIndices, const double* y, const int64_t* yIndices,
               int64_t n) {
  return SumOver(0, n, [=](int64_t k) { return x[xIndices[k]] * y[yIndices[k]]; });
}

ZOLT_CLONES void hzvaxpy(double a, double* z, const double* x, const double* y, int32_t n) {
  // daxpy updates its output in place, so it can replace the loop only if z is x. The loop has no
  // shortcut for a = 0: an infinite or NaN y[k] then still makes z[k] NaN.
  if (n >= kLongUpdate && z == x) return cblas_daxpy(n, a, y, 1, z, 1);
  for (int32_t k = 0; k < n; ++k) z[k] = y[k] * a + x[k];
}

ZOLT_CLONES void zvscl11(double a, double* z, const double* x, int64_t n) {
  for (int64_t k = 0; k < n; ++k) z[k] = a * x[k];
}

ZOLT_CLONES void hzvxay11(double a, double* x, const double* y, int64_t n) {
  if (a == 0) return;
  if (n >= kLongSum) return cblas_daxpy(static_cast<int32_t>(n), a, y, 1, x, 1);
  // x + a x is a single scaling by 1 + a.
  if (x == y) return zvscl11(1 + a, x, x, n);
  for (int64_t k = 0; k < n; ++k) x[k] += y[k] * a;
}

void zvxay1p(double a, double* x, const double* y, const int64_t* yIndices, int64_t n) {
  if (a == 0) return;
  for (int64_t k = 0; k < n; ++k) x[k] += a * y[yIndices[k]];
}

// Elements are added one after another, so a repeated index accumulates: indices 2, 2 with y = 1,
// 3 and a = 2 add 8 to x[2].
void zvxayp1(double a, double* x, const int64_t* xIndices, const double* y, int64_t n) {
  if (a == 0) return;
  for (int64_t k = 0; k < n; ++k) x[xIndices[k]] += a * y[k];
}

ZOLT_CLONES double zvsum(const double* x, int64_t n) {
  return SumOver(0, n, [=](int64_t k) { return x[k]; });
}

double zvamx(const double* x, int64_t n) {
  double largest = 0;
  for (int64_t k = 0; k < n; ++k) {
    const double size = std::abs(x[k]);
    // The negated comparison is also true if either side is NaN. So a NaN replaces the maximum,
    // and the next element replaces the NaN: 5, NaN, 2, 3 results in 3.
    if (!(largest > size)) largest = size;
  }
  return largest;
}

ZOLT_CLONES void zvxy111(double* z, const double* x, const double* y, int64_t n) {
  for (int64_t k = 0; k < n; ++k) z[k] = x[k] + y[k];
}

ZOLT_CLONES void zvxmy11(double* z, const double* x, const double* y, int64_t n) {
  for (int64_t k = 0; k < n; ++k) z[k] = x[k] - y[k];
}

double zvdots1(const double* row, int64_t i, const double* y, int64_t n) {
  // If i >= n, all n elements are in the stored row, and the column isn't read. For i = 1 and n =
  // 3, the elements are row[0], row[1] and row[3], the last being (2, 1).
  return DotLine({row, std::min(i, n - 1)}, 0, n, [=](int64_t k) { return y[k]; });
}

double zvdotsj(const double* row, int64_t i, const double* y, int64_t stride, int64_t n) {
  return DotLine({row, i}, 0, n, [=](int64_t k) { return y[k * stride]; });
}

double zvdotss(const double* rowA, int64_t i, const double* rowB, int64_t k, int64_t n) {
  const zolt::PackedLine b{rowB, k};
  // Splits the sum at the diagonal of the second matrix; DotLine splits each part at that of the
  // first. For i = 1, k = 3 and n = 6, both rows are contiguous for t = 0 to 1, only the second
  // for 2 to 3, and neither for 4 to 5.
  const int64_t turn = std::min(k + 1, n);
  return DotLine({rowA, i}, 0, turn, [=](int64_t t) { return b.Along(t); }) +
         DotLine({rowA, i}, turn, n, [=](int64_t t) { return b.Down(t); });
}

double zvdott1(const double* diagonal, int64_t i, const double* y, int64_t n) {
  // Moves the pointer back to where row i begins, as Down expects. y is indexed from its own
  // element 0, although elements before y[i] aren't read.
  const zolt::PackedLine line{diagonal - i, i};
  return SumOver(i, n, [=](int64_t t) { return line.Down(t) * y[t]; });
}

ZOLT_CLONES int32_t zscp(const double* x, int32_t n, double* packed, double w) {
  // All checks precede the first addition, so an ignored observation leaves no partial update.
  if (w == 0 || zolt::IsMissing(w) || std::any_of(x, x + n, zolt::IsMissing)) return 0;
  for (int32_t i = 0; i < n; ++i) {
    double* row = packed + PackedRow(i);
    const double factor = x[i] * w;
    // Without this, 0 times an infinite x[j] would put NaN into the row.
    if (x[i] == 0) continue;
    for (int32_t j = 0; j <= i; ++j) row[j] += factor * x[j];
  }
  return 1;
}

int32_t hzdgemv(int32_t transpose, int64_t m, int64_t n, double alpha, const double* a, int64_t lda,
                const double* x, int64_t incx, double beta, double* y, int64_t incy) {
  if (m < 0) return -1;
  if (n < 0) return -2;
  // Rows are lda elements apart, so lda must cover the columns, not the rows as in column-major
  // BLAS.
  if (lda < n) return -6;
  if (incx <= 0) return -8;
  if (incy <= 0) return -11;
  // An empty matrix leaves y as it is, without scaling by beta.
  if (m == 0 || n == 0 || (alpha == 0 && beta == 1)) return 0;
  cblas_dgemv(CblasRowMajor, transpose == 0 ? CblasNoTrans : CblasTrans, static_cast<int32_t>(m),
              static_cast<int32_t>(n), alpha, a, static_cast<int32_t>(lda), x, static_cast<int32_t>(incx),
              beta, y, static_cast<int32_t>(incy));
  return 0;
}
