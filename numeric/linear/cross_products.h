// The cross-products of many observations, as zscp adds them one by one, at the speed of a matrix product.
#pragma once

#include <cstdint>
#include <vector>

namespace zolt {

// A pass gives each thread one of these and a packed matrix, and adds the matrices up afterwards.
class CrossProducts {
 public:
  // Adds to a packed n x n matrix, which is complete after Finish only.
  CrossProducts(std::int32_t n, double* packed);

  // False when a value or the weight is missing, or the weight 0: such an observation adds nothing.
  bool Add(const double* x, double weight = 1);
  void Finish();

 private:
  static constexpr std::int32_t kRows = 128;  // gathered before the matrix is touched
  static constexpr std::int32_t kPanel = 32;  // rows of the matrix that are formed at once

  std::int32_t order;
  double* matrix;
  std::int32_t rows = 0;
  std::vector<double> values, weighted, panel;
};

// The same for values that stand column by column and have no missing ones among them. What it adds is
// complete at once.
class ColumnProducts {
 public:
  // Adds the weighted cross-products of `n` columns of `count` values to a packed matrix. Each column begins
  // `stride` values behind the one before.
  void Add(const double* columns, std::size_t stride, std::size_t n, std::size_t count, const double* weights,
           double* packed);

 private:
  static constexpr std::size_t kPanel = 32;  // rows of the matrix that are formed at once

  std::vector<double> weighted, panel;
};

}  // namespace zolt
