#include "numeric/linear/small_fit.h"

#include <algorithm>

#include "host/api/clones.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"

namespace zolt {
namespace {

// Observations are buffered and added to the sums together. Rows are padded to whole vector registers.
constexpr std::size_t kRegister = 4, kAtOnce = 8;

// Adds the products of all pairs of values of a row to the lower triangle of a square matrix, row by row.
ZOLT_CLONES void AddProducts(const double* values, std::size_t width, std::size_t stride, double* sums) {
  for (std::size_t i = 0; i < width; ++i, sums += stride) {
    double own[kAtOnce];
    for (std::size_t row = 0; row < kAtOnce; ++row) own[row] = values[row * stride + i];
    for (std::size_t j = 0; j <= i; j += kRegister) {
      double lanes[kRegister];
      for (std::size_t lane = 0; lane < kRegister; ++lane) lanes[lane] = sums[j + lane];
      for (std::size_t row = 0; row < kAtOnce; ++row) {
        const double* const others = values + row * stride + j;
        for (std::size_t lane = 0; lane < kRegister; ++lane) lanes[lane] += own[row] * others[lane];
      }
      for (std::size_t lane = 0; lane < kRegister; ++lane) sums[j + lane] = lanes[lane];
    }
  }
}

}  // namespace

// The response is stored after the other values like one of them.
SmallFit::SmallFit(std::size_t unknowns)
    : width(unknowns),
      stride((width + kRegister) / kRegister * kRegister),
      waiting(kAtOnce * stride),
      sums((width + 1) * stride),
      packed(PackedPlace(width, 0)) {}

void SmallFit::Add(const double* x, double y) {
  double* const row = &waiting[count++ % kAtOnce * stride];
  std::copy_n(x, width, row);
  row[width] = y;
  if (count % kAtOnce == 0) AddProducts(waiting.data(), width + 1, stride, sums.data());
}

// Cholesky factorization of the sums with a ridge on their diagonal. Returns false if they are singular.
bool SmallFit::Factor(double ridge) {
  for (std::size_t i = 0; i < width; ++i) {
    std::copy_n(&sums[i * stride], i + 1, &packed[PackedPlace(i, 0)]);
    packed[PackedPlace(i, i)] += ridge;
  }
  return CholDec(packed.data(), static_cast<std::int64_t>(width), 1e-12) == 0;
}

void SmallFit::Solve(double penalty, double* solution) {
  if (count % kAtOnce != 0) {
    std::fill(waiting.begin() + static_cast<std::ptrdiff_t>(count % kAtOnce * stride), waiting.end(), 0.0);
    AddProducts(waiting.data(), width + 1, stride, sums.data());
  }
  // Relative to the largest sum: a ridge that selects the solution of minimum length.
  constexpr double kTiny = 1e-9;
  double largest = 0;
  for (std::size_t i = 0; i < width; ++i) largest = std::max(largest, sums[i * stride + i]);
  double* const products = &sums[width * stride];
  std::fill_n(solution, width, 0.0);
  if (largest > 0 && (Factor(penalty * static_cast<double>(count)) || Factor(kTiny * largest))) {
    CholSol(packed.data(), static_cast<std::int32_t>(width), products, 3);
    std::copy_n(products, width, solution);
  }
  count = 0;
  std::ranges::fill(sums, 0.0);
}

}  // namespace zolt
