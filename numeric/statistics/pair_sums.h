// Sums over pairs of variables, each over the observations that have both: what correlations come from.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

class PairSums {
 public:
  struct Pair {
    double n, x, y, xx, yy, xy;
  };

  explicit PairSums(std::size_t variableCount);

  // Any number of observations, the variables of each side by side. They should be small beside their
  // deviations, so take off something near their means first. Changes the values.
  void Add(std::span<double> values);
  void Merge(const PairSums& other);

  Pair Of(std::size_t x, std::size_t y) const;  // x >= y
  // All of them as numbers that processes can add.
  std::span<double> Numbers() { return sums; }

 private:
  // Matrices with a row and a column for each variable. A missing value is 0 in the products; for the others
  // only observations count that miss something.
  enum Matrix { kProducts, kCounts, kSums, kSquares, kMatrices };

  double* At(Matrix matrix) { return sums.data() + matrix * variables * variables; }
  double Of(Matrix matrix, std::size_t x, std::size_t y) const {
    return sums[(matrix * variables + x) * variables + y];
  }
  void AddIncomplete(std::span<double> values);

  std::size_t variables;
  std::size_t whole;  // where the sums, the squares and the number of complete observations begin
  std::vector<double> sums;
};

}  // namespace zolt
