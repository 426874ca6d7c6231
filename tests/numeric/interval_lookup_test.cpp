/*
 * Checks a lookup of intervals against a plain binary search. Each set of numbers goes into an
 * IntervalLookup and, sorted and without missing numbers and duplicates, into a reference vector.
 * Values on, just below and just above each number are then looked up in both, and must also lie
 * within the limits of the range found.
 */
#include "numeric/statistics/interval_lookup.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "host/api/missing.h"

namespace zolt {
namespace {

TEST(IntervalLookupTest, MatchesBinarySearch) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  std::mt19937 random(4);
  std::uniform_real_distribution<double> uniform;
  std::vector<double> even, skewed, spread;
  for (int i = 0; i < 700; ++i) {
    even.push_back(std::floor(uniform(random) * 500));  // includes duplicates
    skewed.push_back(std::exp(-40 * uniform(random)));
    // The angle stays within 1.55, short of pi / 2, so the tangent is at most about 48 and the
    // product remains finite.
    spread.push_back(std::tan(3.1 * (uniform(random) - 0.5)) * 1e300);
  }
  // 0.0 and -0.0 are equal and count once, so {0.0, -0.0, 1} has three ranges. An empty set has
  // one.
  const std::vector<double> sets[] = {{},
                                      {3},
                                      {kInfinity},
                                      {-kInfinity, kInfinity},
                                      {-kInfinity, 0, 5e-324, 1, 1e308, kInfinity},
                                      {0.0, -0.0, 1},
                                      {kMissing, 2, 1},
                                      even,
                                      skewed,
                                      spread};
  for (const std::vector<double>& numbers : sets) {
    const IntervalLookup lookup(numbers);
    std::vector<double> sorted = numbers;
    std::erase_if(sorted, IsMissing);
    std::ranges::sort(sorted);
    sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
    ASSERT_EQ(lookup.Ranges(), sorted.size() + 1);
    std::vector<double> values{-kInfinity, -1, -0.0, 0.0, 0.5, 1, 1e-300, 2e307, kInfinity};
    for (const double number : sorted) {
      values.insert(values.end(),
                    {number, std::nextafter(number, -kInfinity), std::nextafter(number, kInfinity)});
    }
    std::vector<std::uint32_t> found(values.size());
    lookup.Find(values, found.data());
    for (std::size_t i = 0; i < values.size(); ++i) {
      // The upper bound counts the numbers that are not above the value, so a number belongs to
      // the range that it starts. For {1, 2}, 0.5 is in range 0, 1 in range 1 and 2 in range 2.
      ASSERT_EQ(found[i], std::ranges::upper_bound(sorted, values[i]) - sorted.begin()) << values[i];
      ASSERT_GE(values[i], lookup.First(found[i]));
      ASSERT_LE(values[i], lookup.Last(found[i]));
    }
  }
}

}  // namespace
}  // namespace zolt
