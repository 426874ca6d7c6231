// Sums up the cross-products of many observations with the speed of a matrix product; equivalent to calling
// zscp for each observation.
#pragma once

#include <cstdint>
#include <vector>

namespace zolt {

// In a parallel pass each thread has its own object and packed matrix, which are summed up afterwards.
class CrossProducts {
 public:
  // Adds to a packed n x n matrix, which is complete only after Finish().
  CrossProducts(std::int32_t n, double* packed);

  // Returns false for an observation without effect: a value or the weight is missing, or the weight is 0.
  bool Add(const double* x, double weight = 1);
  void Finish();

 private:
  static constexpr std::int32_t kRows = 128;  // buffered observations
  static constexpr std::int32_t kPanel = 32;  // rows of the matrix computed at a time

  std::int32_t order;
  double* matrix;
  std::int32_t rows = 0;
  std::vector<double> values, weighted, panel;
};

// The same for column-wise data without missing values. Results are complete immediately.
class ColumnProducts {
 public:
  // Adds the weighted cross-products of `n` columns with `count` values to a packed matrix. `stride` is the
  // distance between columns.
  void Add(const double* columns, std::size_t stride, std::size_t n, std::size_t count, const double* weights,
           double* packed);

 private:
  static constexpr std::size_t kPanel = 32;  // rows of the matrix computed at a time

  std::vector<double> weighted, panel;
};

}  // namespace zolt
