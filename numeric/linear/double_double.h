// Double-double arithmetic with about 32 digits: a number is the sum of two doubles, the second of which is
// the rounding error of the first. Products of two doubles are exact.
#pragma once

#include <cmath>

namespace zolt {

struct DoubleDouble {
  double high = 0, low = 0;

  static DoubleDouble Sum(double a, double b) {
    const double sum = a + b, ofB = sum - a;
    return {sum, (a - (sum - ofB)) + (b - ofB)};
  }
  static DoubleDouble Product(double a, double b) { return {a * b, std::fma(a, b, -(a * b))}; }

  DoubleDouble operator-() const { return {-high, -low}; }
  // The error is relative to the larger operand, not to the result.
  DoubleDouble operator+(const DoubleDouble& other) const {
    const DoubleDouble sum = Sum(high, other.high);
    return Sum(sum.high, sum.low + (low + other.low));
  }
  DoubleDouble operator-(const DoubleDouble& other) const { return *this + -other; }
  DoubleDouble operator*(const DoubleDouble& other) const {
    const DoubleDouble product = Product(high, other.high);
    return Sum(product.high, product.low + (high * other.low + low * other.high));
  }
  DoubleDouble operator*(double factor) const { return *this * DoubleDouble{factor}; }
  DoubleDouble operator/(const DoubleDouble& other) const {
    const double first = high / other.high;
    return Sum(first, (*this - other * first).high / other.high);
  }
  void operator+=(const DoubleDouble& other) { *this = *this + other; }
  void operator-=(const DoubleDouble& other) { *this = *this - other; }
};

inline DoubleDouble Root(const DoubleDouble& square) {
  const double root = std::sqrt(square.high);
  return DoubleDouble{root} + (square - DoubleDouble::Product(root, root)) * (0.5 / root);
}

}  // namespace zolt
