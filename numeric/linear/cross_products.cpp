/*
 * Adds weighted cross-products to the lower triangle of a packed matrix. CrossProducts buffers
 * observations as rows and multiplies the buffer by its weighted copy once it is full or Finish is
 * called; ColumnProducts works on whole columns at once. For matrix products both compute up to 32
 * rows of the result in a panel, then add its part up to the diagonal.
 */
#include "numeric/linear/cross_products.h"

#include <cblas.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/api/clones.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

ZOLT_CLONES bool AllFinite(const double* x, std::int32_t n) {
  bool finite = true;
  // There is no early exit, so that the loop can be vectorized. NaN fails the comparison as well.
  for (std::int32_t k = 0; k < n; ++k) finite &= std::abs(x[k]) <= std::numeric_limits<double>::max();
  return finite;
}

ZOLT_CLONES void Weigh(const double* x, const double* weights, std::int32_t n, double* product) {
  for (std::int32_t k = 0; k < n; ++k) product[k] = x[k] * weights[k];
}

// Computes four sums at a time to read the weighted column less often.
ZOLT_CLONES void AddRow(const double* weighted, const double* columns, std::size_t stride, std::size_t n,
                        std::size_t count, double* row) {
  constexpr std::size_t kTogether = 4, kLanes = 4;
  // For 10 values the lanes cover the first 8, and the last 2 are added to each sum one by one.
  const std::size_t whole = count / kLanes * kLanes;
  std::size_t j = 0;
  for (; j + kTogether <= n; j += kTogether) {
    const double* const first = columns + j * stride;
    // Separate sums per lane allow vector instructions, since compilers don't reorder additions of
    // doubles by default.
    double lanes[kTogether][kLanes]{};
    for (std::size_t k = 0; k < whole; k += kLanes) {
      for (std::size_t i = 0; i < kTogether; ++i) {
        for (std::size_t lane = 0; lane < kLanes; ++lane) {
          lanes[i][lane] += weighted[k + lane] * first[i * stride + k + lane];
        }
      }
    }
    for (std::size_t i = 0; i < kTogether; ++i) {
      double sum = lanes[i][0] + lanes[i][1] + (lanes[i][2] + lanes[i][3]);
      for (std::size_t k = whole; k < count; ++k) sum += weighted[k] * first[i * stride + k];
      row[j + i] += sum;
    }
  }
  for (; j < n; ++j) row[j] += hzinner(weighted, columns + j * stride, static_cast<std::int32_t>(count));
}

}  // namespace

CrossProducts::CrossProducts(std::int32_t n, double* packed)
    : order(n),
      matrix(packed),
      values(std::int64_t{kRows} * n),
      weighted(values.size()),
      panel(std::int64_t{kPanel} * n) {}

bool CrossProducts::Add(const double* x, double weight) {
  if (weight == 0) return false;
  // In a matrix product an infinite value would be multiplied with zeros of other rows.
  if (!std::isfinite(weight) || !AllFinite(x, order)) return zscp(x, order, matrix, weight) == 1;
  const std::int64_t row = std::int64_t{rows} * order;
  std::copy_n(x, order, values.data() + row);
  zvscl11(weight, weighted.data() + row, x, order);
  // Flushing a full buffer at once leaves room for the next observation.
  if (++rows == kRows) Finish();
  return true;
}

// Adds the buffered observations to the matrix and empties the buffer. More can be added
// afterwards, and a call with an empty buffer changes nothing.
void CrossProducts::Finish() {
  for (std::int32_t top = 0; top < order && rows > 0; top += kPanel) {
    const std::int32_t bottom = std::min(top + kPanel, order);
    // Columns from `bottom` on are beyond the diagonal in all these rows, so they aren't computed.
    // For order 40 the panels are 32 x 32 and 8 x 40. The factor 0 discards the previous panel.
    cblas_dgemm(CblasRowMajor, CblasTrans, CblasNoTrans, bottom - top, bottom, rows, 1, weighted.data() + top,
                order, values.data(), order, 0, panel.data(), bottom);
    for (std::int64_t i = top; i < bottom; ++i) {
      double* row = matrix + PackedRow(i);
      zvxy111(row, row, panel.data() + (i - top) * bottom, i + 1);
    }
  }
  rows = 0;
}

// Only the memory of the two buffers is kept between calls, not their contents.
void ColumnProducts::Add(const double* columns, std::size_t stride, std::size_t n, std::size_t count,
                         const double* weights, double* packed) {
  weighted.resize(std::min(n, kPanel) * count);
  panel.resize(kPanel * n);
  const auto rows = static_cast<std::int32_t>(count);
  if (n <= kPanel) {  // too small for BLAS, whose threads synchronize
    for (std::size_t i = 0; i < n; ++i) {
      Weigh(columns + i * stride, weights, rows, weighted.data());
      // Row i ends at the diagonal, hence i + 1 columns.
      AddRow(weighted.data(), columns, stride, i + 1, count, packed + PackedPlace(i, 0));
    }
    return;
  }
  for (std::size_t top = 0; top < n; top += kPanel) {
    const std::size_t bottom = std::min(top + kPanel, n);
    for (std::size_t i = top; i < bottom; ++i) {
      Weigh(columns + i * stride, weights, rows, weighted.data() + (i - top) * count);
    }
    const auto width = static_cast<std::int32_t>(bottom);
    // Each column acts as a row of a row-major matrix, so the second factor is the transposed one.
    // The weighted columns follow each other without gaps, unlike the original ones, which are
    // `stride` apart.
    cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasTrans, static_cast<std::int32_t>(bottom - top), width, rows,
                1, weighted.data(), rows, columns, static_cast<std::int32_t>(stride), 0, panel.data(), width);
    for (std::size_t i = top; i < bottom; ++i) {
      double* const row = packed + PackedPlace(i, 0);
      zvxy111(row, row, panel.data() + (i - top) * bottom, static_cast<std::int64_t>(i + 1));
    }
  }
}

}  // namespace zolt
