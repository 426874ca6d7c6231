// How values are spread around their mean: sums of the first four powers of what they deviate from it.
#pragma once

#include <cmath>

#include "host/api/missing.h"

namespace zolt {

struct MomentSums {
  double n = 0;
  // Deviations are from a value close to the mean, and small enough that their powers are numbers.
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

  // Missing where there are too few values, or all are the same.
  double Skewness() const;
  double Kurtosis() const;

 private:
  static constexpr double kMostDeviation = 0x1p200;  // whose fourth power many rows can add up

  double Widen(double value);
  void ScaleBy(double smaller);
  void MoveBy(double d);  // of all deviations
  void MoveTo(double value);
  double Mean() const { return shift + first / n / scale; }
  // Around the mean itself.
  MomentSums Centred() const;
  bool AreSpread() const;
};

}  // namespace zolt
