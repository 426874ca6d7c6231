/*
 * Checks kernel density estimates that are computed by Fourier transform. zkerset spreads weighted
 * values over a grid and transforms them, and zkerfit turns this transform into a density for a
 * kernel and width, so it needs the output of zkerset. zkermod then folds a finished density at
 * bounds, in place. The results are compared with direct sums, hand-computed numbers and status
 * codes.
 */
#include "numeric/distributions/kernel_density.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <numeric>
#include <vector>

#include "host/api/missing.h"

namespace zolt {
namespace {

using testing::DoubleNear;
using testing::ElementsAreArray;
using testing::Pointwise;

// Each kernel has an integral of 1. Kernel 1 is Gaussian and has no end, while 2 (a triangle) and
// 3 (a parabola) are 0 from a distance of 1.
double Kernel(int kernel, double u) {
  if (kernel == 1) return std::exp(-0.5 * u * u) / std::sqrt(2 * std::numbers::pi);
  if (std::fabs(u) >= 1) return 0;
  return kernel == 2 ? 1 - std::fabs(u) : 0.75 * (1 - u * u);
}

// The estimate is the sum of kernels around all values. Values at grid points are binned without error.
TEST(KernelDensity, IsTheSumOfKernels) {
  // The grid spacing is 8 / 1024 = 1 / 128, and the values are multiples of 1 / 8, so they fall on
  // grid points.
  constexpr int points = 1024;
  const std::vector<double> data = {2, 2.5, 3.75, 4, 4, 5.125}, weights = {1, 2, 1, 1, 3, 2};
  std::vector<double> grid(points), transform(points), density(points);
  EXPECT_EQ(zkerset(data.data(), nullptr, weights.data(), 6, grid.data(), transform.data(), 0, 8, points), 0);
  for (const int kernel : {1, 2, 3}) {
    for (const double h : {0.25, 0.9}) {
      EXPECT_EQ(zkerfit(kernel, 0, transform.data(), density.data(), points, h, 0, 8), 0);
      for (int j = 0; j < points; ++j) {
        double expected = 0;
        for (std::size_t i = 0; i < data.size(); ++i) {
          // The transform treats the range as a circle, so mass that leaves at one end enters at
          // the other. Copies one period away are enough for these widths.
          for (const int period : {-8, 0, 8}) {
            expected += weights[i] * Kernel(kernel, (grid[j] + period - data[i]) / h);
          }
        }
        // 10 is the sum of the weights.
        EXPECT_NEAR(density[j], expected / (10 * h), kernel == 1 ? 1e-12 : 1e-2) << kernel << ' ' << grid[j];
      }
      EXPECT_NEAR(std::accumulate(density.begin(), density.end(), 0.0) * 8 / points, 1, 1e-3);
    }
  }
  // Another kernel number gives the uniform density, 1 / 8 on this range.
  EXPECT_EQ(zkerfit(7, 0, transform.data(), density.data(), points, 1, 0, 8), 0);
  EXPECT_THAT(density, Pointwise(DoubleNear(1e-15), std::vector<double>(points, 0.125)));
}

TEST(KernelDensity, HasTheFourierTransformOfItsValues) {
  const double value = 0.3, multiplier = 2;
  double transform[8];
  EXPECT_EQ(zkerset(&value, nullptr, nullptr, 1, nullptr, transform, 0, 1, 8), 0);
  for (int k = 0; k <= 4; ++k) {
    const double turn = std::numbers::pi / 4 * k;
    // 0.3 lies at 2.4 grid steps, so point 2 gets 0.6 of it and point 3 gets 0.4. Places 0 to 4
    // hold the cosine terms and 5 to 7 the negated sine terms, which are 0 for k = 0 and 4 and
    // have no place there.
    EXPECT_NEAR(transform[k], 0.6 * std::cos(2 * turn) + 0.4 * std::cos(3 * turn), 1e-15);
    if (k % 4 == 0) continue;
    EXPECT_NEAR(transform[4 + k], -0.6 * std::sin(2 * turn) - 0.4 * std::sin(3 * turn), 1e-15);
  }
  EXPECT_EQ(zkerset(&value, &multiplier, nullptr, 1, nullptr, transform, 0, 1, 8), 0);
  EXPECT_NEAR(transform[0], 2, 1e-15);
}

TEST(KernelDensity, RefusesInvalidArguments) {
  double value = 0.5, transform[16] = {1}, density[16];
  for (const int points : {0, 1, 4, 12}) {
    EXPECT_EQ(zkerset(&value, nullptr, nullptr, 1, nullptr, transform, 0, 1, points), 1);
    EXPECT_EQ(zkerfit(1, 0, transform, density, points, 1, 0, 1), 1);
  }
  for (const double outside : {-0.01, 1.2, kMissing}) {
    EXPECT_EQ(zkerset(&outside, nullptr, nullptr, 1, nullptr, transform, 0, 1, 8), 2);
  }
  for (const int kernel : {1, 2, 3}) {
    for (const double h : {0.0, -1.0, kMissing})
      EXPECT_EQ(zkerfit(kernel, 0, transform, density, 8, h, 0, 1), 3);
  }
  // 12 points alone would give status 1, so the empty range is checked first.
  EXPECT_EQ(zkerfit(1, 0, transform, density, 12, 1, 3, 3), 2);
}

// Bounds, and the expected status and density.
struct Folded {
  double a, b;
  std::int32_t status;
  std::vector<double> density;
};

TEST(KernelDensity, FoldsAtBounds) {
  const std::vector<double> grid = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
  const std::vector<double> density = {1, 2, 3, 4, 5, 5, 4, 3, 2, 1};
  // The kernel has a width of 3, so the mass is between 0 and 9.
  const Folded cases[] = {
      {kMissing, kMissing, 0, density},
      {-1, 9, 0, density},
      {3, kMissing, 0, {0, 0, 0, 8, 8, 7, 5, 3, 2, 1}},
      {2.5, kMissing, 0, {0, 0, 0, 7, 7, 6, 4, 3, 2, 1}},
      {2.75, kMissing, 0, {0, 0, 0, 7.5, 7.5, 6.5, 4, 3, 2, 1}},
      {kMissing, 6, 0, {1, 2, 3, 5, 7, 8, 8, 0, 0, 0}},
      {kMissing, 6.5, 0, {1, 2, 3, 4, 6, 7, 7, 0, 0, 0}},
      {2, 7, 0, {0, 0, 6, 6, 6, 6, 6, 6, 0, 0}},
      {4, 6, 1, density},
      {20, kMissing, 0, std::vector<double>(10)},
  };
  for (const Folded& c : cases) {
    std::vector<double> result = density;
    // Mass beyond a bound is mirrored into the range. For a = 3, point 4 gets 5 + 3 from point 2,
    // and point 3, its own mirror image, doubles to 8. For a = 2.75, the image of point 3 is 2.5,
    // where interpolation gives 3.5, so the result is 7.5. Bounds closer together than the kernel
    // width, such as 4 and 6, give status 1 and leave the density alone.
    EXPECT_EQ(zkermod(2, grid.data(), result.data(), 10, 3, 3, 6, c.a, c.b), c.status);
    EXPECT_THAT(result, Pointwise(DoubleNear(1e-12), c.density)) << c.a << ' ' << c.b;
  }
}

}  // namespace
}  // namespace zolt
