// Fast lookup of the intervals between many sorted numbers that contain given values.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace zolt {

// Finds the interval of a value. Each interval begins with one of the numbers and ends before the next one;
// the first one has no lower bound.
class IntervalLookup {
 public:
  IntervalLookup() : IntervalLookup(std::vector<double>()) {}
  explicit IntervalLookup(std::vector<double> itsNumbers);  // in any order; missing numbers are ignored

  std::size_t Ranges() const { return count + 1; }
  double First(std::size_t range) const {
    return range > 0 ? numbers[range - 1] : -std::numeric_limits<double>::infinity();
  }
  double Last(std::size_t range) const;

  void Find(std::span<const double> values, std::uint32_t* ranges) const;
  std::size_t Find(double value) const {
    std::uint32_t range;
    Find({&value, 1}, &range);
    return range;
  }

 private:
  static constexpr std::size_t kCells = 4096;

  std::size_t CellOf(double value) const {
    // NaN if both ends are infinite; then the first cell is used.
    const double place = std::max(0.0, (value - origin) * perUnit);
    return static_cast<std::size_t>(static_cast<std::int32_t>(std::min(kCells - 1.0, place)));
  }
  std::vector<double> numbers;  // ascending, then enough NaNs for search steps beyond the end
  std::size_t count = 0;
  // Equidistant cells from the smallest to the largest number save most steps of the binary search. They may
  // be inexact, as long as a larger value never has an earlier cell.
  double origin = 0, perUnit = 0;
  std::vector<std::uint32_t> before;  // number of numbers before each cell
  std::uint32_t largestStep = 0;
};

}  // namespace zolt
