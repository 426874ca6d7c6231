// Smooth curves through noisy points.
#include <gmock/gmock.h>

#include <cmath>

#include "client/models.h"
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

TEST_P(SmoothingTest, ChoosesHowSmoothTheyAre) {
  Points wave = Wave();
  for (const double x : {0.5, kMissing}) {  // rows that miss a value, and one that the clause leaves out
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
  for (std::size_t i = 0; i < curves[0].x.size(); ++i) {
    EXPECT_NEAR(curves[0].y[i], std::sin(6 * curves[0].x[i]), 0.12);
  }
}

TEST_P(SmoothingTest, PairsColumnsAndLeavesOutThoseWithoutARange) {
  const Points wave = Wave();
  std::vector<double> constant(200, 5), large;
  for (const double y : wave.y) large.push_back(1e9 + y);
  AddTable("T", {{U"y", wave.y}, {U"x", wave.x}, {U"c", constant}, {U"large", large}});
  EXPECT_THAT(AskSmoothCurves(address, {"T"}, {.columns = {U"y", U"x", U"c", U"large"}}), SizeIs(6));
  const auto curves = AskSmoothCurves(address, {"T"}, {.columns = {U"large", U"x", U"c"}, .onlyFirst = true});
  ASSERT_THAT(curves, SizeIs(2));
  EXPECT_NEAR(curves[0].record.lambda, 8.5911, 0.01);
  EXPECT_EQ(curves[1].record.isExcluded, 1);
  EXPECT_EQ(curves[1].record.iterations, -1);
  EXPECT_TRUE(IsMissing(curves[1].record.criterion));
  EXPECT_THAT(AskSmoothCurves(address, {"T"}, {.columns = {U"y"}}), SizeIs(0));
  SmoothingQuestion wrong{.columns = {U"y", U"x"}};
  wrong.parameters.order = wrong.parameters.diffOrder = 3;
  EXPECT_EQ(Failure([&] { AskSmoothCurves(address, {"T"}, wrong); }).status, ZOLT_E_82B);
}

}  // namespace
}  // namespace zolt
