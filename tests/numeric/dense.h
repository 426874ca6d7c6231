// Simple dense matrices for comparison with the packed kernels.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>
#include <vector>

#include "numeric/linear/sums.h"

namespace zolt {

inline constexpr double kInfinity = std::numeric_limits<double>::infinity();

// A matrix stored by rows.
struct Dense {
  int rows, columns;
  std::vector<double> values;

  // All elements start at 0, which the product and Lower rely on. The size is computed as
  // std::size_t because the product of two ints could overflow.
  Dense(int m, int n) : rows(m), columns(n), values(static_cast<std::size_t>(m) * n) {}
  double& operator()(int i, int j) { return values[static_cast<std::size_t>(i) * columns + j]; }
  double operator()(int i, int j) const { return values[static_cast<std::size_t>(i) * columns + j]; }
  const double* data() const { return values.data(); }

  // The same seed gives the same matrix again, with elements from -1 to 1.
  static Dense Random(int m, int n, unsigned seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> uniform(-1, 1);
    Dense result(m, n);
    std::generate(result.values.begin(), result.values.end(), [&] { return uniform(random); });
    return result;
  }
  // Mirrors the lower triangle, the only part that the packed form holds.
  static Dense Symmetric(const std::vector<double>& packed, int n) {
    Dense result = Lower(packed, n);
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < i; ++j) result(j, i) = result(i, j);
    }
    return result;
  }
  // Packed rows have 1, 2, 3 and so on elements: for n = 3 there are 6, and row 2 starts at index
  // 3. Elements above the diagonal stay 0.
  static Dense Lower(const std::vector<double>& packed, int n) {
    Dense result(n, n);
    for (int i = 0; i < n; ++i) std::copy_n(packed.begin() + PackedRow(i), i + 1, &result(i, 0));
    return result;
  }

  // Reverses Lower by taking the first i + 1 elements of row i; anything above the diagonal is
  // lost. Needs at least as many columns as rows.
  std::vector<double> Packed() const {
    std::vector<double> packed;
    for (int i = 0; i < rows; ++i)
      packed.insert(packed.end(), data() + i * columns, data() + i * columns + i + 1);
    return packed;
  }
  Dense Transposed() const {
    Dense result(columns, rows);
    for (int i = 0; i < rows; ++i) {
      for (int j = 0; j < columns; ++j) result(j, i) = (*this)(i, j);
    }
    return result;
  }
  // Needs as many columns in a as rows in b.
  friend Dense operator*(const Dense& a, const Dense& b) {
    Dense result(a.rows, b.columns);
    for (int i = 0; i < a.rows; ++i) {
      for (int k = 0; k < a.columns; ++k) {
        for (int j = 0; j < b.columns; ++j) result(i, j) += a(i, k) * b(k, j);
      }
    }
    return result;
  }
  friend Dense operator+(const Dense& a, const Dense& b) {
    Dense result = a;
    for (std::size_t i = 0; i < a.values.size(); ++i) result.values[i] += b.values[i];
    return result;
  }
};

inline std::vector<double> RandomPacked(int n, unsigned seed) { return Dense::Random(n, n, seed).Packed(); }

// Returns X'X for a random matrix X with 2n rows.
inline std::vector<double> PositivePacked(int n, unsigned seed) {
  // With twice as many rows as columns, random columns are practically never dependent, so X'X is
  // positive definite.
  const Dense x = Dense::Random(2 * n, n, seed);
  return (x.Transposed() * x).Packed();
}

inline void ExpectNear(const std::vector<double>& actual, const std::vector<double>& expected,
                       double tolerance = 1e-12) {
  // Ends this function when the sizes differ, since the loop would read beyond the shorter vector.
  // The calling test goes on.
  ASSERT_EQ(actual.size(), expected.size());
  for (std::size_t i = 0; i < actual.size(); ++i)
    EXPECT_NEAR(actual[i], expected[i], tolerance) << "at " << i;
}

}  // namespace zolt
