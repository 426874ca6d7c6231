// Intervals of one width that cover a range and have round ends.
#pragma once

#include <cstdint>
#include <optional>

namespace zolt {

struct EqualBins {
  double start = 0;  // of the first one
  double width = 0;  // without one all values fall into the first bin
  std::int64_t count = 1;

  // Values that differ from an edge by a rounding lie on it; an edge belongs to the bin that it begins.
  // Values outside the range fall into the nearest bin. Not for missing ones.
  std::int64_t Find(double value) const;
  double Edge(std::int64_t bin) const { return start + static_cast<double>(bin) * width; }
};

// `count` bins from `lowest` to `highest`, with a round number in the middle of each. Nothing for a range
// that has no width to divide.
std::optional<EqualBins> SetBinning(double lowest, double highest, std::int64_t count);

}  // namespace zolt
