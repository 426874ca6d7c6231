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
  for (std::int32_t k = 0; k < n; ++k) finite &= std::abs(x[k]) <= std::numeric_limits<double>::max();
  return finite;
}

ZOLT_CLONES void Weigh(const double* x, const double* weights, std::int32_t n, double* product) {
  for (std::int32_t k = 0; k < n; ++k) product[k] = x[k] * weights[k];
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
  // In a matrix product an infinite value would meet the zeros of its row.
  if (!std::isfinite(weight) || !AllFinite(x, order)) return zscp(x, order, matrix, weight) == 1;
  const std::int64_t row = std::int64_t{rows} * order;
  std::copy_n(x, order, values.data() + row);
  zvscl11(weight, weighted.data() + row, x, order);
  if (++rows == kRows) Finish();
  return true;
}

void CrossProducts::Finish() {
  for (std::int32_t top = 0; top < order && rows > 0; top += kPanel) {
    const std::int32_t bottom = std::min(top + kPanel, order);
    cblas_dgemm(CblasRowMajor, CblasTrans, CblasNoTrans, bottom - top, bottom, rows, 1, weighted.data() + top,
                order, values.data(), order, 0, panel.data(), bottom);
    for (std::int64_t i = top; i < bottom; ++i) {
      double* row = matrix + PackedRow(i);
      zvxy111(row, row, panel.data() + (i - top) * bottom, i + 1);
    }
  }
  rows = 0;
}

void ColumnProducts::Add(const double* columns, std::int32_t n, std::int32_t count, const double* weights,
                         double* packed) {
  weighted.resize(static_cast<std::size_t>(std::int64_t{kPanel} * length));
  panel.resize(static_cast<std::size_t>(std::int64_t{kPanel} * n));
  for (std::int32_t top = 0; top < n; top += kPanel) {
    const std::int32_t bottom = std::min(top + kPanel, n);
    for (std::int32_t i = top; i < bottom; ++i) {
      Weigh(columns + std::int64_t{i} * length, weights, count,
            weighted.data() + std::int64_t{i - top} * length);
    }
    cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasTrans, bottom - top, bottom, count, 1, weighted.data(),
                length, columns, length, 0, panel.data(), bottom);
    for (std::int64_t i = top; i < bottom; ++i) {
      double* row = packed + PackedRow(i);
      zvxy111(row, row, panel.data() + (i - top) * bottom, i + 1);
    }
  }
}

}  // namespace zolt
