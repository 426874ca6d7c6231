/*
 * Finds the intervals of many values by a table of equal cells followed by a short binary search.
 * The constructor sorts the numbers and records how many precede each cell; Find starts from this
 * count and needs steps only for the numbers within a cell.
 */
#include "numeric/statistics/interval_lookup.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "host/api/clones.h"
#include "host/api/missing.h"

namespace zolt {

IntervalLookup::IntervalLookup(std::vector<double> itsNumbers)
    : numbers(std::move(itsNumbers)), before(kCells) {
  std::erase_if(numbers, IsMissing);
  std::ranges::sort(numbers);
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  count = numbers.size();
  if (count == 0) return;
  origin = numbers.front();
  // A single number makes this infinite: smaller values and the number itself then get the first
  // cell, larger ones the last.
  perUnit = kCells / (numbers.back() - origin);
  std::size_t next = 0, most = 0;
  for (std::size_t cell = 0; cell < kCells; ++cell) {
    before[cell] = static_cast<std::uint32_t>(next);
    while (next < count && CellOf(numbers[next]) == cell) ++next;
    most = std::max(most, next - before[cell]);
  }
  // Halving steps add up to at least `most`: for 5 numbers in a cell they are 4, 2 and 1. The
  // padding keeps reads past the last number within the vector, and comparisons with it fail.
  largestStep = static_cast<std::uint32_t>(std::bit_floor(most));
  numbers.resize(count + largestStep, kMissing);
}

double IntervalLookup::Last(std::size_t range) const {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  return range < count ? std::nextafter(numbers[range], -kInfinity) : kInfinity;
}

ZOLT_CLONES void IntervalLookup::Find(std::span<const double> values, std::uint32_t* ranges) const {
  // Performs each step of the binary search for all values, so that cache misses overlap.
  for (std::size_t i = 0; i < values.size(); ++i) ranges[i] = before[CellOf(values[i])];
  const double* const all = numbers.data();
  for (std::uint32_t step = largestStep; step > 0; step /= 2) {
    for (std::size_t i = 0; i < values.size(); ++i) {
      const std::uint32_t next = ranges[i] + step;
      // Equality advances, since a number begins its interval. Numbers of later cells exceed the
      // value, so a step too far is refused.
      ranges[i] = all[next - 1] <= values[i] ? next : ranges[i];
    }
  }
}

}  // namespace zolt
