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

  // `count` observations, the values of each variable `stride` behind those of the one before. They should be
  // small beside their deviations, so take means off first. Changes the values.
  void Add(double* values, std::size_t stride, std::size_t count);
  void Merge(const PairSums& other);

  Pair Of(std::size_t x, std::size_t y) const;  // x >= y
  // All of them as numbers that processes can add.
  std::span<double> Numbers() { return sums; }

 private:
  enum Sum { kN, kX, kY, kXx, kYy, kXy, kSums };

  double* At(Sum sum) { return sums.data() + whole + sum * pairs; }
  void AddComplete(const double* values, std::size_t stride, std::size_t count);
  // A missing value is a 0 that isn't there.
  void AddIncomplete(const double* values, const double* isThere);

  std::size_t variables;
  std::size_t pairs;
  std::size_t whole;         // numbers of the observations that have all variables
  std::vector<double> sums;  // theirs: products of each two, then sums, then the count; then those of pairs
};

}  // namespace zolt
