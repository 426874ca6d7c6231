// How values fall into twelve bins of one width.
#pragma once

#include <array>
#include <span>

#include "host/api/missing.h"

namespace zolt {

struct TwelveBins {
  double start = kMissing;
  double width = 0;  // without one all values fall into the first bin
  std::array<double, 12> counts{};

  static TwelveBins Between(double from, double to) { return {from, (to - from) / 12}; }

  // Missing values aren't counted. Those beyond the last bin count there, those before the first one by their
  // distance from it.
  void Add(std::span<const double> values);
  void Merge(const TwelveBins& other);
};

}  // namespace zolt
