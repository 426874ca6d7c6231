// Numeric bins, which include their lower end. Bins of equal width are found by arithmetic, others by their
// cuts. With a tolerance for cuts, because generated programs contain them as rounded texts. If any column of
// a request has narrow bins, the tolerance is 0 for all, because programs support only one tolerance.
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
  double lower = 0, upper = 0;  // lower end of the first bin and upper end of the last one
  bool areEqual = false;        // in width
  std::vector<double> cuts{};   // between the bins, ascending
  double tolerance = kTolerance;
  bool areOpen = false;  // the first and the last bin are unbounded

  static ValueBins OfEqualWidth(double lower, double upper, std::uint32_t count);
  static ValueBins Between(double lower, double upper, std::vector<double> cuts);
  bool HasRange() const { return lower <= upper; }  // otherwise there were no values, and no value has a bin
  bool AreNarrow() const;                           // any of them

  // Returns whether the ends differ by more than rounding errors.
  static bool AreApart(double lower, double upper);
  // Numbers bins from 0 on; kNone for missing values and those outside.
  void Find(std::span<const double> values, std::uint32_t* bins) const;

  double Begin(std::size_t bin) const { return bin == 0 ? lower : cuts[bin - 1]; }
  double End(std::size_t bin) const { return bin + 1 == count ? upper : cuts[bin]; }
};

}  // namespace zolt
