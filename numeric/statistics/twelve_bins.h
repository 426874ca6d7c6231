// A histogram with twelve bins of equal width.
#pragma once

#include <array>
#include <cmath>
#include <span>

#include "host/api/missing.h"

namespace zolt {

struct TwelveBins {
  double start = kMissing;
  double width = 0;  // if 0, all values belong to the first bin
  // The largest number of which all distances from `start` are multiples, such as 1 for years; 0 if it is
  // less than a thousandth of the range.
  double step = 0;
  std::array<double, 12> counts{};

  static TwelveBins Between(double from, double to) {
    return {from, (to - from) / 12, std::isfinite(to - from) ? std::abs(to - from) : 0};
  }

  // Ignores missing values. Values beyond the last bin belong to it; those before the first bin are assigned
  // by their distance from it.
  void Add(std::span<const double> values);
  void Merge(const TwelveBins& other);

 private:
  void ReduceStep(double distance);  // so that the distance is a multiple, too
};

}  // namespace zolt
