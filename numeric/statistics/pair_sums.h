// Sums over pairs of variables, each over the observations that have both: what correlations come from.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// Observations, the values of each variable one behind the other.
struct ObservedValues {
  static constexpr std::size_t kMost = 512;          // a few variables of them stay in the nearest cache
  static constexpr std::size_t kStride = kMost + 8;  // variables begin at different places there

  explicit ObservedValues(std::size_t variables) : values(variables * kStride) {}
  double* Of(std::size_t variable) { return values.data() + variable * kStride; }

  std::vector<double> values;
  std::size_t count = 0;  // of the observations
};

// Sums are those of (value - middle) * scale. They should be small beside the deviations, so the middle
// should be near the mean, and deviations not so far from 1 that their squares leave the range of numbers.
struct Centre {
  double middle = 0;
  double scale = 1;  // a power of two, so that no digit is lost
};

class PairSums {
 public:
  struct Pair {
    double n, x, y, xx, yy, xy;
  };

  explicit PairSums(std::size_t variableCount);  // the first observations take the memory

  // Changes the observations.
  void Add(ObservedValues& observed, std::span<const Centre> centres);
  void Merge(const PairSums& other);

  Pair Of(std::size_t x, std::size_t y) const;  // x >= y
  // All of them as numbers that processes can add.
  std::span<double> Numbers() {
    Begin();
    return sums;
  }

 private:
  // Matrices with a row and a column for each variable. A missing value is 0 in the products; for the others
  // only observations count that miss something.
  enum Matrix { kProducts, kCounts, kSums, kSquares, kMatrices };

  double* At(Matrix matrix) { return sums.data() + matrix * variables * variables; }
  double Of(Matrix matrix, std::size_t x, std::size_t y) const {
    return sums[(matrix * variables + x) * variables + y];
  }
  void Begin();
  void AddIncomplete(ObservedValues& observed);

  std::size_t variables;
  std::size_t whole;         // where the sums, the squares and the number of complete observations begin
  std::vector<double> sums;  // none: all are 0
};

}  // namespace zolt
