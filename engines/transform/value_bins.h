// Bins of numbers, closed below. Bins of equal width are found by arithmetic; others end at cuts, where a
// value that is a little smaller than the cut belongs to the bin above, too: programs write cuts as texts.
// Among narrow bins nothing is little, and that goes for all columns of a request: programs know one
// tolerance.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace zolt {

struct ValueBins {
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  static constexpr double kTolerance = 1e-6;

  std::uint32_t count = 0;
  double lower = 0, upper = 0;  // the ends of the first bin and the last
  bool areEqual = false;        // in width
  std::vector<double> cuts{};   // between the bins, ascending
  double tolerance = kTolerance;
  bool areOpen = false;  // the first and the last bin have what lies beyond, too

  static ValueBins OfEqualWidth(double lower, double upper, std::uint32_t count);
  static ValueBins Between(double lower, double upper, std::vector<double> cuts);
  bool HasRange() const { return lower <= upper; }  // otherwise there were no values, and none has a bin
  bool AreNarrow() const;                           // some of them

  // Whether the ends are apart by more than what rounding does to one number.
  static bool AreApart(double lower, double upper);
  // From 0 on; kNone for a value that is missing or outside.
  void Find(std::span<const double> values, std::uint32_t* bins) const;

  double Begin(std::size_t bin) const { return bin == 0 ? lower : cuts[bin - 1]; }
  double End(std::size_t bin) const { return bin + 1 == count ? upper : cuts[bin]; }
};

}  // namespace zolt
