// A histogram with twelve bins of equal width.
#pragma once

#include <array>
#include <span>

#include "host/api/missing.h"

namespace zolt {

struct TwelveBins {
  double start = kMissing;
  double width = 0;  // if 0, all values belong to the first bin
  std::array<double, 12> counts{};

  static TwelveBins Between(double from, double to) { return {from, (to - from) / 12}; }

  // Ignores missing values. Values beyond the last bin belong to it; those before the first bin are assigned
  // by their distance from it.
  void Add(std::span<const double> values);
  void Merge(const TwelveBins& other);
};

}  // namespace zolt
