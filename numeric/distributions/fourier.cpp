/*
 * Transforms in place by reordering the values and then merging transforms of length 1, 2, 4 and
 * so on up to n. Halving works out evenly because n is a power of two.
 */
#include "numeric/distributions/fourier.h"

#include <cstddef>
#include <numbers>
#include <utility>
#include <vector>

namespace zolt {
namespace {

using Complex = std::complex<double>;

// Faster than the standard operator, which checks for infinities.
Complex Multiply(Complex a, Complex b) {
  return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

void ReverseBits(std::span<Complex> values) {
  // Counts upwards with the carry running from the top bit down: for 8 values, reversed runs
  // through 4, 2, 6, 1, 5, 3, 7. The test i < reversed swaps each pair once; a second swap would
  // undo the first.
  for (std::size_t i = 1, reversed = 0; i < values.size(); ++i) {
    std::size_t bit = values.size() / 2;
    for (; reversed & bit; bit /= 2) reversed ^= bit;
    reversed |= bit;
    if (i < reversed) std::swap(values[i], values[reversed]);
  }
}

}  // namespace

void FourierTransform(std::span<Complex> values, int sign) {
  const std::size_t n = values.size();
  std::vector<Complex> roots(n / 2);
  for (std::size_t i = 0; i < roots.size(); ++i) {
    roots[i] = std::polar(1.0, sign * 2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(n));
  }
  ReverseBits(values);
  for (std::size_t half = 1; half < n; half *= 2) {
    for (std::size_t start = 0; start < n; start += 2 * half) {
      for (std::size_t i = 0; i < half; ++i) {
        Complex& a = values[start + i];
        Complex& b = values[start + i + half];
        // The table is for length n, so shorter merges stride through it: n = 8 and half = 2 use
        // roots 0 and 2. b must be set before a changes.
        const Complex turned = Multiply(b, roots[i * (n / 2 / half)]);
        b = a - turned;
        a += turned;
      }
    }
  }
}

}  // namespace zolt
