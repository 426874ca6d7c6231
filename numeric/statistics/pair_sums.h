// Sums over pairs of variables, each over the observations that have both, for computing correlations.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// A batch of observations, stored by variable.
struct ObservedValues {
  static constexpr std::size_t kMost = 512;          // the values of a few variables fit the L1 cache
  static constexpr std::size_t kStride = kMost + 8;  // padding avoids cache conflicts between variables

  explicit ObservedValues(std::size_t variables) : values(variables * kStride) {}
  double* Of(std::size_t variable) { return values.data() + variable * kStride; }

  std::vector<double> values;
  std::size_t count = 0;  // number of observations
};

// The sums refer to (value - middle) * scale. For precision, `middle` should be close to the mean, and
// `scale` should prevent squares of deviations from exceeding the range of doubles.
struct Centre {
  double middle = 0;
  double scale = 1;  // a power of two, which preserves all digits
};

// The sums for all pairs of variables.
class PairSums {
 public:
  // The sums for the variables x and y over the observations that have both.
  struct Pair {
    double n, x, y, xx, yy, xy;
  };

  explicit PairSums(std::size_t variableCount);  // memory is allocated with the first observations

  // Modifies the observations.
  void Add(ObservedValues& observed, std::span<const Centre> centres);
  void Merge(const PairSums& other);

  Pair Of(std::size_t x, std::size_t y) const;  // x >= y
  // All sums as numbers that can be added across processes.
  std::span<double> Numbers() {
    Begin();
    return sums;
  }

 private:
  // Matrices with a row and a column for each variable. Missing values count as 0 in the products; the other
  // matrices only include incomplete observations.
  enum Matrix { kProducts, kCounts, kSums, kSquares, kMatrices };

  double* At(Matrix matrix) { return sums.data() + matrix * variables * variables; }
  double Of(Matrix matrix, std::size_t x, std::size_t y) const {
    return sums[(matrix * variables + x) * variables + y];
  }
  void Begin();
  void AddIncomplete(ObservedValues& observed);

  std::size_t variables;
  std::size_t whole;         // offset of the sums, squares and number of complete observations
  std::vector<double> sums;  // empty if all are 0
};

}  // namespace zolt
