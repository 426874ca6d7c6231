// Skewness and kurtosis in one pass: sums of the first four powers of the deviations from a value near the
// mean.
#pragma once

#include <cmath>

#include "host/api/missing.h"

namespace zolt {

struct MomentSums {
  double n = 0;
  // `shift` is close to the mean, and `scale` small enough that the fourth powers don't overflow.
  double shift = 0, scale = 1;
  double first = 0, second = 0, third = 0, fourth = 0;

  void Add(double value) {
    if (n++ == 0) shift = value;
    double dev = (value - shift) * scale;
    if (std::abs(dev) > kMostDeviation) [[unlikely]]
      dev = Widen(value);
    const double square = dev * dev;
    first += dev;
    second += square;
    third += square * dev;
    fourth += square * square;
  }
  void Merge(MomentSums other);

  // Missing if there are too few values or all are equal.
  double Skewness() const;
  double Kurtosis() const;

 private:
  // Many fourth powers of it can be summed without overflow.
  static constexpr double kMostDeviation = 0x1p200;

  double Widen(double value);
  void ScaleBy(double smaller);
  void MoveBy(double d);  // shifts all deviations
  void MoveTo(double value);
  double Mean() const { return shift + first / n / scale; }
  // The same sums around the exact mean.
  MomentSums Centred() const;
  // Whether the values differ by more than rounding errors.
  bool AreSpread() const;
};

}  // namespace zolt
