// Curves through pairs of values: straight lines, parabolas and cubic ones.
#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "host/api/missing.h"

namespace zolt {

inline constexpr int kHighestOrder = 3;

// Where the values of a variable lie. Curves are fitted between -1 and 1 about, where powers keep their
// digits.
struct ValueScale {
  double middle = 0;
  double reach = 1;

  double operator()(double value) const { return (value - middle) / reach; }
};

// What a curve of some order needs to know of its observations: the products of each two of 1, x, ..., y.
class PolynomialSums {
 public:
  explicit PolynomialSums(int itsOrder = 1) : order(itsOrder) {}

  // Pairs with a missing value don't count.
  void Add(std::span<const double> x, std::span<const double> y);
  void Merge(const PolynomialSums& other);

  int Order() const { return order; }
  int Size() const { return order + 2; }  // of the packed matrix
  const std::array<double, 15>& Matrix() const { return sums; }

 private:
  int order;
  std::array<double, 15> sums{};
};

// How far the order may fall when the highest powers add nothing.
struct OrderSelection {
  double probability = 0.1;  // of a coefficient that is taken for chance
  double leastGain = 0;      // of the residual sum of squares, as a part of it
};

struct PolynomialFit {
  double n = 0;
  double meanX = kMissing, meanY = kMissing;
  double stdX = kMissing, stdY = kMissing;
  int order = 0;
  std::array<double, 4> coefficients{kMissing, kMissing, kMissing, kMissing};  // of the powers of x
  double residual = 0;                                                         // sum of squares
  double total = 0;                                                            // that of y about its mean
  double rSquare = kMissing;
  double correlation = kMissing;  // of a straight line
};

// With a selection the order of the sums is the highest that is tried.
PolynomialFit FitPolynomial(const PolynomialSums& sums, const ValueScale& x, const ValueScale& y,
                            const OrderSelection* selection = nullptr);

}  // namespace zolt
