// How values are spread around their mean: sums of the first four powers of what they deviate from it.
#pragma once

#include "host/api/missing.h"

namespace zolt {

struct MomentSums {
  double n = 0;
  // Deviations are from a value close to the mean.
  double shift = 0;
  double first = 0, second = 0, third = 0, fourth = 0;

  void Add(double value) {
    if (n++ == 0) shift = value;
    const double dev = value - shift, square = dev * dev;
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
  void MoveTo(double value);
  double Mean() const { return shift + first / n; }
  // Around the mean itself.
  MomentSums Centred() const;
  bool AreSpread() const;
};

}  // namespace zolt
