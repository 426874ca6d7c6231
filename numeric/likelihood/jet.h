// Automatic differentiation: numbers with their exact first and second derivatives by some variables. A
// formula written with them also computes its derivatives:
//
//   const auto mu = Jet<2>::Variable(0, 3.0), phi = Jet<2>::Variable(1, 0.5);
//   const Jet<2> f = Log(mu / phi) * mu;
//   f.first[0], f.second[1];  // df/dmu and d2f/dmu dphi
#pragma once

#include <array>
#include <cmath>

#include "numeric/distributions/gamma_function.h"

namespace zolt {

template <int kVariables>
struct Jet {
  static constexpr int kPairs = kVariables * (kVariables + 1) / 2;

  double value = 0;
  std::array<double, kVariables> first{};
  std::array<double, kPairs> second{};  // packed lower triangle

  Jet(double constant = 0) : value(constant) {}
  static Jet Variable(int which, double value) {
    Jet jet(value);
    jet.first[static_cast<std::size_t>(which)] = 1;
    return jet;
  }

  // A function of x with this value and these derivatives at x.
  static Jet Chain(const Jet& x, double value, double slope, double curvature) {
    Jet jet(value);
    std::size_t pair = 0;
    for (std::size_t i = 0; i < kVariables; ++i) {
      jet.first[i] = slope * x.first[i];
      for (std::size_t j = 0; j <= i; ++j, ++pair) {
        jet.second[pair] = slope * x.second[pair] + curvature * x.first[i] * x.first[j];
      }
    }
    return jet;
  }

  friend Jet operator+(const Jet& a, const Jet& b) { return Add(a, 1, b); }
  friend Jet operator-(const Jet& a, const Jet& b) { return Add(a, -1, b); }
  friend Jet operator-(const Jet& a) { return Add(Jet(), -1, a); }
  friend Jet operator*(const Jet& a, const Jet& b) {
    Jet jet(a.value * b.value);
    std::size_t pair = 0;
    for (std::size_t i = 0; i < kVariables; ++i) {
      jet.first[i] = a.first[i] * b.value + a.value * b.first[i];
      for (std::size_t j = 0; j <= i; ++j, ++pair) {
        jet.second[pair] = a.second[pair] * b.value + a.first[i] * b.first[j] + a.first[j] * b.first[i] +
                           a.value * b.second[pair];
      }
    }
    return jet;
  }
  friend Jet operator/(const Jet& a, const Jet& b) {
    const double inverse = 1 / b.value;
    return a * Chain(b, inverse, -inverse * inverse, 2 * inverse * inverse * inverse);
  }

 private:
  static Jet Add(const Jet& a, double factor, const Jet& b) {
    Jet jet(a.value + factor * b.value);
    for (std::size_t i = 0; i < kVariables; ++i) jet.first[i] = a.first[i] + factor * b.first[i];
    for (std::size_t i = 0; i < kPairs; ++i) jet.second[i] = a.second[i] + factor * b.second[i];
    return jet;
  }
};

template <int kVariables>
Jet<kVariables> Exp(const Jet<kVariables>& x) {
  const double value = std::exp(x.value);
  return Jet<kVariables>::Chain(x, value, value, value);
}

template <int kVariables>
Jet<kVariables> Log(const Jet<kVariables>& x) {
  const double inverse = 1 / x.value;
  return Jet<kVariables>::Chain(x, std::log(x.value), inverse, -inverse * inverse);
}

template <int kVariables>
Jet<kVariables> LogGamma(const Jet<kVariables>& x) {
  double slope;
  std::int32_t status = 0;
  (void)zdigama(x.value, &slope);
  const double curvature = ztigama(x.value, &status);
  return Jet<kVariables>::Chain(x, zlgamma(x.value), slope, curvature);
}

}  // namespace zolt
