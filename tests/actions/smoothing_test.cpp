// Penalized spline smoothing.
#include <gmock/gmock.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "client/derived.h"
#include "client/models.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::SizeIs;

class SmoothingTest : public ServiceTest {
 protected:
  struct Points {
    std::vector<double> x, y;
  };
  static Points Wave() {
    Points points;
    for (int i = 0; i < 200; ++i) {
      points.x.push_back(i / 199.0);
      points.y.push_back(std::sin(6 * i / 199.0) + 0.3 * ((7919 * i) % 101 / 100.0 - 0.5));
    }
    return points;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, SmoothingTest, kProcesses);

TEST_P(SmoothingTest, ChoosesThePenalty) {
  Points wave = Wave();
  for (const double x : {0.5, kMissing}) {  // a row with a missing value, and one that the clause excludes
    wave.x.push_back(x);
    wave.y.push_back(IsMissing(x) ? 3 : kMissing);
  }
  wave.x.push_back(77);
  wave.y.push_back(-1000);
  AddTable("T", {{U"x", wave.x}, {U"y", wave.y}});
  const auto curves = AskSmoothCurves(address, {"T", U"x < 2"}, {.columns = {U"y", U"x"}});
  ASSERT_THAT(curves, SizeIs(1));
  const QJPLIM_PSPLINE& record = curves[0].record;
  EXPECT_NEAR(record.lambda, 8.5911, 1e-4);
  EXPECT_NEAR(record.criterion, -3.60563, 1e-5);
  EXPECT_NEAR(record.freedom, 20.3616, 1e-4);
  EXPECT_NEAR(record.meanSquare, 0.00785868, 1e-8);
  EXPECT_EQ(record.rows, 200);
  EXPECT_EQ(record.iterations, 18);
  for (std::size_t i = 0; i < curves[0].x.size(); ++i) {
    EXPECT_NEAR(curves[0].y[i], std::sin(6 * curves[0].x[i]), 0.12);
  }
}

// With all groups, or with a single partition.
TEST_P(SmoothingTest, SmoothsTheRowsOfAPartition) {
  const Points wave = Wave();
  std::vector<double> y, group;
  for (int i = 0; i < 200; ++i) {
    group.push_back(i % 3);
    y.push_back(i % 3 * wave.y[i]);
  }
  AddTable("T", {{U"g", group}, {U"x", wave.x}, {U"y", y}});
  const std::string table = AskPartition(address, {.table = "T", .by = {.columns = {U"g"}}});
  const SmoothingRequest query{.columns = {U"y", U"x"}};
  const QJPLIM_PSPLINE expected = AskSmoothCurves(address, {"T", U"g = 2"}, query)[0].record;

  QJPLIM_ACTION header = MakeHeader(action::pSpline, table);
  header.flags2 |= flag2::partitionKey;
  Connection connection = Ask(header);
  const std::string_view key = "                     2";
  connection.Write(static_cast<std::int32_t>(key.size()));
  connection.Write(std::as_bytes(std::span(key)));
  connection.Authenticate();
  WriteWithNames(connection, query.parameters, query.columns);
  connection.Expect();
  ASSERT_EQ(connection.Read<std::int32_t>(), 1);
  const auto found = connection.Read<QJPLIM_PSPLINE>();
  EXPECT_EQ(found.rows, 66);
  EXPECT_NEAR(found.lambda, expected.lambda, 1e-6);
  EXPECT_NEAR(found.meanSquare, expected.meanSquare, 1e-12);
  EXPECT_EQ(found.firstKnot, expected.firstKnot);
}

// Curves that need a second scan must not delay the others.
TEST_P(SmoothingTest, SendsCurvesWhenTheyAreFitted) {
  const Points wave = Wave();
  std::vector<double> line, infinite;
  for (std::size_t i = 0; i < wave.x.size(); ++i) {
    line.push_back(3 * wave.x[i]);
    infinite.push_back(1e200 * wave.y[i]);
  }
  AddTable("T", {{U"x", wave.x}, {U"line", line}, {U"y", wave.y}, {U"infinite", infinite}});
  SmoothingRequest query{.columns = {U"line", U"y", U"x", U"infinite"}};
  query.parameters.order = 3;  // without a penalty on slopes, two curves are exact
  const auto inOrder = AskSmoothCurves(address, {"T"}, query);
  query.asFound = true;
  const auto early = AskSmoothCurves(address, {"T"}, query);
  ASSERT_THAT(inOrder, SizeIs(6));
  ASSERT_THAT(early, SizeIs(6));
  const auto nameOf = [](const SmoothedPair& pair) {
    return Text(FieldText(pair.record.yName)) + U' ' + Text(FieldText(pair.record.xName));
  };
  EXPECT_EQ(nameOf(inOrder[1]), U"line x");
  EXPECT_EQ(nameOf(early[4]), U"line x");
  EXPECT_EQ(nameOf(early[5]), U"y infinite");
  for (const SmoothedPair& pair : inOrder) {
    const auto same = std::ranges::find(early, nameOf(pair), nameOf);
    ASSERT_NE(same, early.end());
    EXPECT_EQ(same->coefficients, pair.coefficients);
  }
}

// Columns whose squares overflow have no curve, and missing results must be standard missing values.
TEST_P(SmoothingTest, SendsOnlyValidNumbers) {
  const Points wave = Wave();
  std::vector<double> large;
  for (const double y : wave.y) large.push_back(1e200 * y);
  AddTable("T", {{U"large", large}, {U"x", wave.x}});
  const SmoothedPair pair = AskSmoothCurves(address, {"T"}, {.columns = {U"large", U"x"}})[0];
  EXPECT_EQ(pair.record.isExcluded, 1);
  for (const double value : {pair.record.criterion, pair.record.lambda, pair.record.rows,
                             pair.record.meanSquare, pair.record.freedom}) {
    EXPECT_EQ(std::bit_cast<std::uint64_t>(value), std::bit_cast<std::uint64_t>(kMissing));
  }
  EXPECT_TRUE(std::ranges::none_of(pair.coefficients, [](double each) { return std::isnan(each); }));
}

// The criterion is undefined for three points.
TEST_P(SmoothingTest, HasNoCriterionForTooFewPoints) {
  AddTable("T", {{U"x", {1, 2, 3}}, {U"y", {4, 9, 5}}});
  const QJPLIM_PSPLINE record = AskSmoothCurves(address, {"T"}, {.columns = {U"y", U"x"}})[0].record;
  EXPECT_EQ(record.rows, 3);
  EXPECT_TRUE(IsMissing(record.criterion)) << record.criterion;
}

// The first curves that are tried interpolate all points.
TEST_P(SmoothingTest, SmoothsFewPoints) {
  AddTable("T", {{U"x", {1, 2, 3, 4, 5, 6, 7}}, {U"y", {1, 4, 2, 6, 4, 8, 6}}});
  SmoothingRequest query{.columns = {U"y", U"x"}};
  query.parameters.order = 4;
  const QJPLIM_PSPLINE record = AskSmoothCurves(address, {"T"}, query)[0].record;
  EXPECT_LT(record.freedom, 5);
  EXPECT_GT(record.meanSquare, 0.1);
}

// Smoothing doesn't improve the fit of these points, which don't determine the curve between them.
TEST_P(SmoothingTest, InterpolatesSmoothlyBetweenPoints) {
  Points line;
  for (int i = 0; i < 60; ++i) {
    line.x.push_back(i % 10);
    line.y.push_back(2 * line.x.back() + 1);
  }
  AddTable("T", {{U"x", line.x}, {U"y", line.y}});
  const SmoothedPair curve = AskSmoothCurves(address, {"T"}, {.columns = {U"y", U"x"}})[0];
  for (std::size_t i = 0; i < curve.x.size(); ++i) EXPECT_NEAR(curve.y[i], 2 * curve.x[i] + 1, 0.1);
}

// Thousands of points at the left must not leave the curve free at the right, where there are few.
TEST_P(SmoothingTest, StaysNearDistantPoints) {
  Points skewed;
  for (int i = 0; i < 20'000; ++i) {
    const double u = (7919 * i % 20'011 + 0.5) / 20'011, noise = (104'729 * i % 1009 + 0.5) / 1009 - 0.5;
    skewed.x.push_back(std::floor(20 / std::pow(u, 0.35)) / 100);
    skewed.y.push_back(std::min(4000 * std::pow(skewed.x.back(), 1.7) * (1 + noise), 18'000.0));
  }
  AddTable("T", {{U"x", skewed.x}, {U"y", skewed.y}});
  const SmoothedPair curve = AskSmoothCurves(address, {"T"}, {.columns = {U"y", U"x"}})[0];
  for (const double y : curve.y) EXPECT_THAT(y, testing::AllOf(testing::Gt(-1800), testing::Lt(19'800)));
}

// A long search reaches penalties that dominate the data.
TEST_P(SmoothingTest, ConvergesToTheRegressionLineForFewPoints) {
  AddTable("T", {{U"x", {1, 2, 4, 7}}, {U"y", {3, 5, 9, 14}}});
  SmoothingRequest query{.columns = {U"y", U"x"}};
  query.parameters.order = 3;
  query.parameters.flatTolerance = 1e-14;
  query.parameters.maxIterations = std::numeric_limits<std::int32_t>::max();  // no limit
  const SmoothedPair curve = AskSmoothCurves(address, {"T"}, query)[0];
  for (std::size_t i = 0; i < curve.x.size(); ++i) EXPECT_NEAR(curve.y[i], (8 + 11 * curve.x[i]) / 6, 0.01);
}

TEST_P(SmoothingTest, PairsColumnsAndSkipsConstantOnes) {
  const Points wave = Wave();
  std::vector<double> constant(200, 5), none(200, kMissing), large;
  for (const double y : wave.y) large.push_back(1e9 + y);
  AddTable("T", {{U"y", wave.y}, {U"x", wave.x}, {U"c", constant}, {U"none", none}, {U"large", large}});
  EXPECT_THAT(AskSmoothCurves(address, {"T"}, {.columns = {U"y", U"x", U"c", U"large"}}), SizeIs(6));
  const auto curves = AskSmoothCurves(address, {"T"}, {.columns = {U"large", U"x", U"c"}, .onlyFirst = true});
  ASSERT_THAT(curves, SizeIs(2));
  EXPECT_NEAR(curves[0].record.lambda, 8.5911, 0.01);
  EXPECT_EQ(curves[1].record.isExcluded, 1);
  EXPECT_EQ(curves[1].record.iterations, -1);
  EXPECT_TRUE(IsMissing(curves[1].record.criterion));
  EXPECT_THAT(AskSmoothCurves(address, {"T"}, {.columns = {U"y"}}), SizeIs(0));
  EXPECT_EQ(AskSmoothCurves(address, {"T"}, {.columns = {U"none", U"x"}})[0].record.isExcluded, 1);
  SmoothingRequest wrong{.columns = {U"y", U"x"}};
  wrong.parameters.order = wrong.parameters.diffOrder = 3;
  EXPECT_EQ(Failure([&] { AskSmoothCurves(address, {"T"}, wrong); }).status, ZOLT_E_SPLINE_ORDER);
}

}  // namespace
}  // namespace zolt
