// Polynomial regression of up to the third order with one predictor.
#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "host/api/missing.h"

namespace zolt {

inline constexpr int kHighestOrder = 3;

// Location and scale of a variable. Curves are fitted for scaled values of about -1 to 1, whose powers are
// precise.
struct ValueScale {
  double middle = 0;
  double scale = 1;

  double operator()(double value) const { return (value - middle) / scale; }
};

// The sufficient statistics for a curve of some order: the cross-products of 1, x, ..., y.
class PolynomialSums {
 public:
  explicit PolynomialSums(int itsOrder = 1) : order(itsOrder) {}

  // Ignores pairs with a missing value.
  void Add(std::span<const double> x, std::span<const double> y);
  void Merge(const PolynomialSums& other);

  int Order() const { return order; }
  int Size() const { return order + 2; }  // of the packed matrix
  const std::array<double, 15>& Matrix() const { return sums; }

 private:
  int order;
  std::array<double, 15> sums{};
};

// Criteria for reducing the order if the highest powers aren't significant.
struct OrderSelection {
  double probability = 0.1;  // p-value above which a coefficient is insignificant
  double leastGain = 0;      // minimum relative reduction of the residual sum of squares
};

// A fitted curve, and statistics of both variables.
struct PolynomialFit {
  double n = 0;
  double meanX = kMissing, meanY = kMissing;
  double stdX = kMissing, stdY = kMissing;
  int order = 0;
  std::array<double, 4> coefficients{kMissing, kMissing, kMissing, kMissing};  // of the powers of x
  double residual = 0;                                                         // sum of squares
  double total = 0;  // sum of squares of y about its mean
  double rSquare = kMissing;
  double correlation = kMissing;  // only for straight lines
};

// With a selection, the order of the sums is the maximum.
PolynomialFit FitPolynomial(const PolynomialSums& sums, const ValueScale& x, const ValueScale& y,
                            const OrderSelection* selection = nullptr);

}  // namespace zolt
