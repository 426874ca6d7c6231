// Tells between which of many numbers others lie.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace zolt {

// A range begins with one of the numbers and ends before the next one. The first one has no beginning.
class Dividers {
 public:
  Dividers() : Dividers(std::vector<double>()) {}
  explicit Dividers(std::vector<double> itsNumbers);  // in any order; missing ones don't count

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
    // Not a number where both ends are infinite: the first cell then.
    const double place = std::max(0.0, (value - origin) * perUnit);
    return static_cast<std::size_t>(static_cast<std::int32_t>(std::min(kCells - 1.0, place)));
  }
  std::vector<double> numbers;  // ascending, then as many that are no numbers as steps may go too far
  std::size_t count = 0;
  // Cells of the same width, from the smallest number to the largest one, spare most of the steps of a
  // search. A larger value is never in an earlier cell, so these needn't be exact.
  double origin = 0, perUnit = 0;
  std::vector<std::uint32_t> before;  // numbers in the cells before each one
  std::uint32_t largestStep = 0;
};

}  // namespace zolt
