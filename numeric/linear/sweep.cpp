#include "numeric/linear/sweep.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "host/api/clones.h"
#include "numeric/linear/sums.h"

using std::int32_t;
using std::int64_t;

namespace zolt {
namespace {

constexpr double kLost = 1e-14;  // rounding error relative to a sum of many products
constexpr int kTogether = 32;    // pivots per batch; their lines for a tile of columns fit the L1 cache
constexpr int kTile = 64;
constexpr int kGroup = 16;  // rows that are updated while those lines are in the L2 cache

// Determines the signs of a pivot's factors, which depend on whether another row has been swept like the
// pivot.
struct Signs {
  const char* flags;
  bool wasSwept;

  double operator[](int64_t row) const { return (flags[row] == '1') == wasSwept ? 1 : -1; }
};

// Waking threads takes about 50 µs. Reading and writing the matrix takes as long as a few updates.
bool IsWorthThreads(int64_t order, int pivots) { return PackedRow(order) * (pivots + 4) > 1'000'000; }

void Toggle(char& flag) { flag = flag == '1' ? '0' : '1'; }

// row[m] -= lines[m] * factors[0], then the same with the line `stride` further on, and so on. Used for all
// updates of all matrices, so that the operations on an element are the same for any number of threads.
template <int kWidth>
inline int64_t SubtractBlocks(double* row, int64_t m, int64_t length, const double* lines, int64_t stride,
                              const double* factors, int pivots) {
  for (; m + kWidth <= length; m += kWidth) {
    double block[kWidth];
    for (int lane = 0; lane < kWidth; ++lane) block[lane] = row[m + lane];
    for (int pivot = 0; pivot < pivots; ++pivot) {
      const double* line = lines + pivot * stride + m;
      for (int lane = 0; lane < kWidth; ++lane) block[lane] -= line[lane] * factors[pivot];
    }
    for (int lane = 0; lane < kWidth; ++lane) row[m + lane] = block[lane];
  }
  return m;
}

inline void SubtractLines(double* row, int64_t length, const double* lines, int64_t stride,
                          const double* factors, int pivots) {
  int64_t m = SubtractBlocks<32>(row, 0, length, lines, stride, factors, pivots);
  m = SubtractBlocks<8>(row, m, length, lines, stride, factors, pivots);
  SubtractBlocks<1>(row, m, length, lines, stride, factors, pivots);
}

ZOLT_CLONES void SubtractFromRow(double* row, int64_t length, const double* lines, int64_t stride,
                                 const double* factors, int pivots) {
  SubtractLines(row, length, lines, stride, factors, pivots);
}

// Updates rows first to end - 1 of the matrix; the factors of row i are factors[i], factors[stride + i], ...
ZOLT_CLONES void SubtractFromRows(double* matrix, int64_t first, int64_t end, const double* lines,
                                  const double* factors, int64_t stride, int pivots) {
  double rowFactors[kGroup][kTogether];
  for (int64_t top = first; top < end; top += kGroup) {
    const int64_t bottom = std::min(top + kGroup, end);
    for (int64_t i = top; i < bottom; ++i) {
      for (int pivot = 0; pivot < pivots; ++pivot) rowFactors[i - top][pivot] = factors[pivot * stride + i];
    }
    for (int64_t left = 0; left < bottom; left += kTile) {
      for (int64_t i = std::max(top, left); i < bottom; ++i) {
        SubtractLines(matrix + PackedRow(i) + left, std::min<int64_t>(kTile, i + 1 - left), lines + left,
                      stride, rowFactors[i - top], pivots);
      }
    }
  }
}

}  // namespace

SweepObject::SweepObject(const SweepParms& sweepParms)
    : parms(sweepParms),
      matrixCopy(sweepParms.pool != nullptr ? sweepParms.pool : std::pmr::get_default_resource()),
      rowEps(matrixCopy.get_allocator()),
      lines(matrixCopy.get_allocator()),
      factors(matrixCopy.get_allocator()),
      ownFlags(matrixCopy.get_allocator()),
      flags(sweepParms.flags) {
  if (parms.eps <= 0) parms.eps = kSingular;
  Reset(parms.n, parms.matrix, nullptr, parms.epsBase != nullptr);
}

void SweepObject::Reset(int32_t n, double* newMatrix, char* newFlags, bool useEpsBase) {
  const int64_t together = std::min(n, kTogether) * static_cast<int64_t>(n);
  lines.resize(together);
  factors.resize(together);
  rowEps.resize(n);
  if (puddle == nullptr && parms.threads > 1 && IsWorthThreads(n, kTogether)) {
    puddle = CreatePuddle(parms.threads);
  }
  if (newFlags != nullptr) {
    flags = newFlags;
  } else if (flags == nullptr || flags == ownFlags.data()) {
    ownFlags.resize(n);
    flags = ownFlags.data();
  }
  if (parms.copyMatrix) matrixCopy.assign(newMatrix, newMatrix + PackedRow(n));
  matrix = parms.copyMatrix ? matrixCopy.data() : newMatrix;
  order = n;
  std::fill_n(flags, n, '0');
  for (int64_t i = 0; i < n; ++i) {
    rowEps[i] = parms.eps * (useEpsBase ? parms.epsBase[i] : newMatrix[PackedRow(i) + i]);
  }
}

void SweepObject::InitDFAndEps() {
  std::fill_n(flags, order, '0');
  for (int64_t i = 0; i < order; ++i) rowEps[i] = parms.eps * parms.matrix[PackedRow(i) + i];
}

void SweepObject::Sweep(int32_t first, int32_t end) {
  int pivots = 0;
  for (int32_t k = first; k < end; ++k) {
    if (Prepare(k, pivots)) ++pivots;
    if (pivots == kTogether || k == end - 1) {
      UpdateRows(pivots);
      pivots = 0;
      CheckBetweenSteps(order);
    }
  }
}

// Completes the row and column of a pivot and stores what the updates of other rows need. The updates by
// `earlier` prepared pivots are still pending: applies them to this row and column only, and removes them
// from the pending ones.
bool SweepObject::Prepare(int32_t k, int earlier) {
  double* line = lines.data() + earlier * order;
  double* factor = factors.data() + earlier * order;
  double* row = matrix + PackedRow(k);
  std::copy_n(row, k + 1, line);
  for (int64_t i = k + 1; i < order; ++i) line[i] = matrix[PackedRow(i) + k];

  double rowFactors[kTogether], columnFactors[kTogether];
  for (int pivot = 0; pivot < earlier; ++pivot) {
    rowFactors[pivot] = factors[pivot * order + k];
    columnFactors[pivot] = lines[pivot * order + k];
  }
  SubtractFromRow(line, k + 1, lines.data(), order, rowFactors, earlier);
  SubtractFromRow(line + k + 1, order - k - 1, factors.data() + k + 1, order, columnFactors, earlier);

  const Signs signs{flags, flags[k] == '1'};
  if (!(line[k] > (signs.wasSwept ? 0 : std::max(std::abs(rowEps[k]), RoundingOf(line))))) return false;
  for (int pivot = 0; pivot < earlier; ++pivot) {
    factors[pivot * order + k] = 0;
    lines[pivot * order + k] = 0;
  }

  const double reciprocal = 1 / line[k];
  for (int64_t i = 0; i < k; ++i) {
    row[i] = 0 - line[i] * reciprocal;  // avoids -0
    factor[i] = -signs[i] * row[i];
  }
  for (int64_t i = k + 1; i < order; ++i) {
    factor[i] = matrix[PackedRow(i) + k] = line[i] * reciprocal;
    line[i] *= signs[i];
  }
  row[k] = reciprocal;
  line[k] = factor[k] = 0;
  Toggle(flags[k]);
  return true;
}

// The possible rounding error of a pivot that is actually 0. Its line contains the coefficients of the pivots
// that determine it; large ones that nearly cancel contribute large rounding errors.
double SweepObject::RoundingOf(const double* line) const {
  double sum = 0;
  for (int64_t i = 0; i < order; ++i) {
    if (flags[i] == '1') sum += line[i] * line[i] * std::abs(rowEps[i]);
  }
  return sum * (kLost / parms.eps);
}

void SweepObject::UpdateRows(int pivots) {
  const auto update = [&](int64_t first, int64_t end) {
    SubtractFromRows(matrix, first, end, lines.data(), factors.data(), order, pivots);
  };
  if (puddle == nullptr || !IsWorthThreads(order, pivots)) return update(0, order);
  // Row i has i + 1 elements, so the square root distributes them evenly. There are more chunks than threads,
  // to balance the load if a thread starts late.
  const int chunks = 4 * parms.threads;
  const auto boundary = [&](int chunk) {
    return static_cast<int64_t>(std::sqrt(static_cast<double>(chunk) / chunks) * static_cast<double>(order));
  };
  puddle->Run(chunks, [&](int chunk) { update(boundary(chunk), boundary(chunk + 1)); });
}

}  // namespace zolt

void qjzsweep(double* matrix, int32_t k, int32_t n, char* flags, double* work, double tolerance) {
  using zolt::PackedRow;
  double* row = matrix + PackedRow(k);
  const double pivot = row[k];
  if (!(tolerance < 0 ? std::abs(pivot) > -tolerance : pivot > tolerance)) return;

  const zolt::Signs signs{flags, flags[k] == '1'};
  const double reciprocal = 1 / pivot;
  for (int64_t i = 0; i < k; ++i) {
    work[i] = row[i];
    row[i] *= signs[i] * reciprocal;
  }
  for (int64_t i = k + 1; i < n; ++i) {
    double& element = matrix[PackedRow(i) + k];
    work[i] = signs[i] * element;
    element *= reciprocal;
  }
  work[k] = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double factor = i < k ? row[i] : matrix[PackedRow(i) + k];
    if (i != k) zolt::SubtractFromRow(matrix + PackedRow(i), i + 1, work, 0, &factor, 1);
  }
  for (int64_t i = 0; i < k; ++i) row[i] = 0 - signs[i] * row[i];
  row[k] = reciprocal;
  zolt::Toggle(flags[k]);
}

zolt::SweepHandle* qjsweepInit(const zolt::SweepParms* parms, zolt::QJJournal* journal) try {
  return std::make_unique<zolt::SweepHandle>(*parms).release();
} catch (const std::bad_alloc&) {
  if (journal != nullptr) (void)journal->Report(zolt::QJ_E_SERVICE_MISSING);  // reported by returning null
  return nullptr;
}

void qjsweepTerm(zolt::SweepHandle* handle) { std::unique_ptr<zolt::SweepHandle> ended(handle); }

int32_t qjsweep(zolt::SweepHandle* handle, int32_t k) {
  handle->Sweep(k, k + 1);
  return 0;
}

std::uint32_t qjsweepReset(zolt::SweepHandle* handle, int32_t n, double* matrix, char* flags,
                           const void* selector) try {
  handle->Reset(n, matrix, flags, selector != nullptr);
  return 0;
} catch (const std::bad_alloc&) {
  return zolt::QJ_E_SERVICE_MISSING.Code();
}

int32_t qjsweepSetRowEpsilon(zolt::SweepHandle* handle, const double* values, int32_t first, int32_t count) {
  if (values == nullptr) return 1;
  std::copy_n(values, count, handle->RowEpsilon().begin() + first);
  return 0;
}

void qjsweepInitDFAndEps(zolt::SweepHandle* handle) {
  if (handle != nullptr) handle->InitDFAndEps();
}

char* qjsweepGetDFPtr(zolt::SweepHandle* handle) { return handle->Flags(); }
double* qjsweepGetXpXiPtr(zolt::SweepHandle* handle) { return handle->Matrix(); }
