/*
 * Checks how bins for a histogram are chosen and how values are assigned to them. SetBinning turns
 * a request with a range and optional wishes into a start, a width and a count; Find and Edge then
 * work on that result. Fixed examples check the exact choice, random requests check that no value
 * is left outside.
 */
#include "numeric/statistics/binning.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>

namespace zolt {
namespace {

Bins Choose(const BinRequest& request) {
  Bins bins;
  EXPECT_TRUE(SetBinning(request, bins).Ok());
  return bins;
}

TEST(Binning, ChoosesRoundNumbers) {
  const Bins automatic = Choose({.minimum = 0, .maximum = 100, .rows = 1000});
  // 17 bins of width 6 reach 102; 16 would end at 96, below the maximum.
  EXPECT_EQ(automatic.count, 17);
  EXPECT_EQ(automatic.width, 6);
  EXPECT_EQ(automatic.start, 0);
  const Bins given =
      Choose({.minimum = 3, .maximum = 48, .count = 10, .width = 5, .alignment = BinAlignment::LowerEdge});
  // The start is a multiple of the width at or below 3, and ten bins of 5 from there reach 50.
  EXPECT_EQ(given.start, 0);
  const Bins signs = Choose({.minimum = -5, .maximum = 7, .count = 2});
  EXPECT_EQ(signs.Find(-5), 0);
  EXPECT_EQ(signs.Find(7), 1);
}

// For any requested range and number of bins.
TEST(Binning, CoversAllValues) {
  std::mt19937 random(4);
  std::uniform_real_distribution exponent(-6.0, 6.0), place(-1.0, 1.0);
  for (int run = 0; run < 20'000; ++run) {
    const double size = std::pow(10, exponent(random)), low = place(random) * size;
    const double high = low + std::pow(10, exponent(random));
    BinRequest request{
        .minimum = low, .maximum = high, .rows = static_cast<std::int64_t>(random() % 100'000) + 1};
    if (random() % 2) request.count = 1 + random() % 40;
    // Count and width can both be set and contradict each other: 2 bins of a tenth of the range
    // would cover only a fifth. The result must cover the range nevertheless.
    if (random() % 3 == 0) request.width = (high - low) / (1 + random() % 30);
    request.alignment = static_cast<BinAlignment>(random() % 3);
    request.isRightClosed = random() % 2;
    request.isExact = random() % 4 == 0;
    Bins bins;
    if (SetBinning(request, bins).Failed()) {
      ADD_FAILURE() << low << " " << high;
      continue;
    }
    // Tolerance for values next to an edge.
    const double slack = 2e-8 * (high - low) + 1e-15 * std::abs(high);
    EXPECT_LE(bins.start, low + slack)
        << low << " " << high << " " << request.count << " " << request.width << " "
        << static_cast<int>(request.alignment) << request.isExact << request.isRightClosed;
    EXPECT_GE(bins.Edge(bins.count), high - slack)
        << low << " " << high << " " << request.count << " " << request.width << " "
        << static_cast<int>(request.alignment) << request.isExact << request.isRightClosed;
  }
}

TEST(Binning, PlacesEdgesAsRequested) {
  const Bins left{.start = 0, .width = 10, .count = 5},
      right{.start = 0, .width = 10, .count = 5, .isRightClosed = true};
  const struct {
    double value;
    // A value very close to an edge counts as lying on it: 10.0000001 is treated like 10, but
    // 10.001 isn't. The outer values 0 and 50 belong to the first and last bin whichever side is
    // closed, and 60 goes to the last bin as well.
    std::int64_t left, right;
  } cases[] = {{0, 0, 0},  {10, 1, 0}, {10.0000001, 1, 0}, {10.001, 1, 1}, {9.99999999995, 1, 0},
               {50, 4, 4}, {60, 4, 4}};
  for (const auto& [value, inLeft, inRight] : cases) {
    EXPECT_EQ(left.Find(value), inLeft) << value;
    EXPECT_EQ(right.Find(value), inRight) << value;
  }
  EXPECT_TRUE(SetBinning({.minimum = 2, .maximum = 1}, *std::make_unique<Bins>()).Failed());
}

}  // namespace
}  // namespace zolt
