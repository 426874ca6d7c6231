/*
 * Checks that CompareNumbers puts missing values, infinities and ordinary numbers in one total
 * order.
 */
#include "host/api/missing.h"

#include <gtest/gtest.h>

#include <limits>

namespace zolt {
namespace {

TEST(Missing, NumbersHaveOneOrderThatIncludesMissingValues) {
  const double infinity = std::numeric_limits<double>::infinity();
  const double computedNan = std::bit_cast<double>(0x7FF8000000000000);
  const double ascending[] = {
      MissingOfRank(0), kMissing, MissingOfRank(2), MissingOfRank(27), -infinity, -1, 0, infinity};
  for (const double& a : ascending) {
    for (const double& b : ascending) {
      // The expected sign comes from the positions in the array, so the loops must use references.
      // A NaN from a calculation ranks as kMissing.
      EXPECT_EQ(CompareNumbers(a, b), (&a > &b) - (&a < &b)) << &a - ascending << " " << &b - ascending;
    }
  }
  EXPECT_EQ(CompareNumbers(computedNan, kMissing), 0);
  EXPECT_EQ(CompareNumbers(-0.0, 0.0), 0);
}

}  // namespace
}  // namespace zolt
