// Penalized splines, compared with R's splineDesign and solve.
#include "numeric/splines/penalized_spline.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace zolt {
namespace {

struct Points {
  std::vector<double> x, y;
};

// The step 37 shares no factor with 31, so the 30 positions are distinct but unsorted: i = 1 gives
// 6 / 31.0 * 4 - 1 = -0.226. They run from -1 to 2.87. The remainders of 13 serve as repeatable
// noise between 0 and 12 / 13.
Points Wave(double offset = 0) {
  Points points;
  for (int i = 0; i < 30; ++i) {
    points.x.push_back(i * 37 % 31 / 31.0 * 4 - 1);
    points.y.push_back(std::sin(2 * points.x.back()) + i * 17 % 13 / 13.0 + offset);
  }
  return points;
}

// The vector first holds the coefficients of a curve to start from, one for each function of the
// basis.
SplineSums AddUp(const Points& points, const SplineBasis& basis, std::vector<double> first) {
  SplineSums sums(basis, std::move(first));
  sums.Add(points.x.data(), points.y.data(), points.x.size());
  return sums;
}

// The basis spans exactly the range of the points, so there must be at least one. B-splines sum to
// one, hence equal coefficients describe a constant curve, here at the height of the first point.
SplineSums AddUp(const Points& points, std::int32_t intervals, std::int32_t degree) {
  const auto [low, high] = std::ranges::minmax(points.x);
  const SplineBasis basis{low, high, intervals, degree};
  return AddUp(points, basis, std::vector<double>(basis.Size(), points.y.front()));
}

TEST(PenalizedSplineTest, MatchesReferenceValues) {
  const struct {
    std::int32_t degree, intervals, differences;
    // Without a penalty, df is the number of basis functions, intervals + degree, such as 10 + 1 =
    // 11 in the first case. A heavy penalty on second differences pushes it towards 2, since
    // straight lines cost nothing.
    double penalty, residual, df;
    double coefficients[3];  // the first, the middle and the last one
  } kCases[] = {
      {1, 10, 0, 0, 0.053333322457, 11, {-1.06035407163, 1.17568563072, -0.137461098923}},
      {2, 100, 1, 0.001, 1.09008548696e-07, 29.9783535317, {-0.899844925479, 1.51021066287, 0.0843114032307}},
      {2, 100, 1, 8.5, 0.0620481455455, 9.06326711498, {-0.747763698209, 1.21888315735, -0.263198558189}},
      {2, 8, 0, 0, 0.0635778721469, 10, {-1.7343743801, 1.43480805605, 0.397796633871}},
      {3, 40, 2, 1, 0.049313213971, 13.451597157, {-1.09750297597, 1.22555781099, 0.156730446898}},
      {3, 40, 2, 1e4, 0.375397561602, 2.37968643006, {-0.116699659623, 0.555116079021, -0.108546719866}},
      {5, 20, 3, 100, 0.0817909551862, 4.84820397382, {-1.75148594877, 1.2667545825, 0.0298152373346}},
      {7, 12, 1, 0.1, 0.0630225020447, 7.95202931675, {-1.26943421083, 1.23589128652, 0.165426954851}},
      {15, 10, 2, 10, 0.141569360429, 3.32174016629, {-5.32887827383, 1.15775182114, -3.21913955383}},
  };
  for (const auto& expected : kCases) {
    // A constant added to the heights must shift the coefficients by as much and leave residual
    // and df alone.
    for (const double offset : {0, 1'000'000}) {
      SCOPED_TRACE(testing::Message() << expected.degree << ", " << expected.penalty << ", " << offset);
      const SplineSums sums = AddUp(Wave(offset), expected.intervals, expected.degree);
      const SmoothCurve curve = FitCurve(sums, expected.differences, expected.penalty);
      // Doubles near 1,000,000 are about 1.2e-10 apart, so the tighter tolerance can't hold there.
      const double digits = offset > 0 ? 1e-7 : 1e-10;
      EXPECT_NEAR(curve.residual, expected.residual, digits);
      EXPECT_NEAR(curve.df, expected.df, 1e-9);
      const std::vector<double>& found = curve.coefficients;
      const std::size_t places[] = {0, (found.size() + 1) / 2 - 1, found.size() - 1};
      for (int i = 0; i < 3; ++i) {
        EXPECT_NEAR(found[places[i]] - offset, expected.coefficients[i], 10 * digits) << i;
      }
    }
  }
}

TEST(PenalizedSplineTest, UsesAtMostOneDegreeOfFreedomPerPosition) {
  Points points = Wave();
  // Only the positions -1, 0, 1, 2 and 3 remain, which caps df at 5 even with 102 basis functions.
  for (double& x : points.x) x = std::round(x);
  EXPECT_NEAR(FitCurve(AddUp(points, 100, 2), 0, 0).df, 5, 1e-4);
  EXPECT_NEAR(FitCurve(AddUp(points, 3, 4), 1, 0).df, 5, 1e-4);
}

// Only every other knot has points, apart from rounding errors.
TEST(PenalizedSplineTest, StaysNearItsPointsBetweenThem) {
  Points points;
  for (int i = 0; i < 102; ++i) {
    // These are 51 positions from 0 to 10, each used twice, while 100 intervals put the knots 0.1
    // apart.
    points.x.push_back(i % 51 * 0.2);
    points.y.push_back(i * 17 % 13 / 13.0);
  }
  for (const std::int32_t degree : {1, 2}) {
    const SmoothCurve curve = FitCurve(AddUp(points, 100, degree), 0, 0);
    EXPECT_NEAR(curve.df, 51, 1e-4);
    // A point slightly off its knot gives a neighbouring function a tiny weight, and solving for
    // that weight exactly could yield huge coefficients.
    for (const double each : curve.coefficients) EXPECT_NEAR(each, 0.5, 1.5);
  }
}

// The first sums only show that such a curve is close.
TEST(PenalizedSplineTest, MeasuresSmallResiduals) {
  Points points = Wave();
  for (std::size_t i = 0; i < points.x.size(); ++i) points.y[i] = 1000 + std::exp(points.x[i] / 4);
  const auto [low, high] = std::ranges::minmax(points.x);
  // This must equal the basis that AddUp derives from 10 and 3, because the coefficients of the
  // first fit are reused with it.
  const SplineBasis basis{low, high, 10, 3};
  const SmoothCurve about = FitCurve(AddUp(points, 10, 3), 2, 0.01);
  const SmoothCurve curve = FitCurve(AddUp(points, basis, about.coefficients), 2, 0.01);
  double squares = 0;
  for (std::size_t i = 0; i < points.x.size(); ++i) {
    squares += std::pow(points.y[i] - basis.Value(curve.coefficients, points.x[i]), 2);
  }
  EXPECT_LT(squares, 1e-6);
  // The residual is the mean square over the 30 points. Comparing the ratio with 1 tests relative
  // accuracy, which an absolute tolerance wouldn't for so small a number.
  EXPECT_NEAR(curve.residual * 30 / squares, 1, 1e-6);
}

TEST(PenalizedSplineTest, SmoothsFewNoisyPoints) {
  for (const std::int32_t degree : {2, 4}) {
    const SmoothCurve curve = FindCurve(AddUp(Wave(), 100, degree), {.differences = degree - 1});
    EXPECT_TRUE(curve.isSettled);
    // With over 100 coefficients for 30 points, a curve that followed the noise would come close
    // to 30.
    EXPECT_LT(curve.df, 15);
  }
}

// The criterion of many points is nearly the same for all penalties.
TEST(PenalizedSplineTest, SmoothsManyNoisyPoints) {
  Points points;
  // The product 104'729 * i has to fit into an int, which limits this loop to about 20,500 points.
  for (int i = 0; i < 20'000; ++i) {
    points.x.push_back(i / 20'000.0);
    points.y.push_back(std::sin(6 * points.x.back()) + 2 * (104'729 * i % 1009 / 1009.0 - 0.5));
  }
  const SmoothCurve curve =
      FindCurve(AddUp(points, 100, 3), {.differences = 2, .leastPenalty = 1e-4, .triesAll = true});
  EXPECT_TRUE(curve.isSettled);
  EXPECT_LT(curve.df, 20);
  // The noise is spread evenly over an interval of length 2, so its variance is 2 * 2 / 12 = 1 /
  // 3.
  EXPECT_NEAR(curve.residual, 1 / 3.0, 0.01);
}

// Several processes add up the points in another order.
TEST(PenalizedSplineTest, SmoothsNearlyStraightLinesDespiteRoundingErrors) {
  for (int slope = 1; slope <= 20; ++slope) {
    const auto smooth = [&](bool isReversed) {
      Points points;
      for (int i = 0; i < 500; ++i) {
        points.x.push_back(i / 50.0);
        points.y.push_back(slope * points.x.back() + 4 * (104'729 * i % 1009 / 1009.0));
      }
      // Positions and heights are reversed together, so the points stay the same and only the
      // rounding of their sums differs.
      if (isReversed) std::ranges::reverse(points.x), std::ranges::reverse(points.y);
      return FindCurve(AddUp(points, 100, 3), {.differences = 2, .leastPenalty = 1e-4, .triesAll = true});
    };
    const SmoothCurve one = smooth(false), other = smooth(true);
    EXPECT_LT(one.df, 3);
    EXPECT_NEAR(one.penalty / other.penalty, 1, 1e-9) << slope;
  }
}

}  // namespace
}  // namespace zolt
