#include "client/pairs.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "host/api/missing.h"
#include "request/action_codes.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using ColumnPairsTest = ServiceTest;
INSTANTIATE_TEST_SUITE_P(Processes, ColumnPairsTest, kProcesses);

// Linear regression data with certified results from the National Institute of Standards and Technology.
const std::vector<double> kNorrisX{0.2,   337.4, 118.2, 884.6, 10.1,  226.5, 666.3, 996.3, 448.6,
                                   777.0, 558.2, 0.4,   0.6,   775.5, 666.9, 338.0, 447.5, 11.6,
                                   556.0, 228.1, 995.8, 887.6, 120.2, 0.3,   0.3,   556.8, 339.1,
                                   887.2, 999.0, 779.0, 11.1,  118.3, 229.2, 669.1, 448.9, 0.5};
const std::vector<double> kNorrisY{0.1,   338.8, 118.1, 888.0, 9.2,   228.1, 668.5, 998.5, 449.1,
                                   778.9, 559.2, 0.3,   0.1,   778.1, 668.8, 339.3, 448.9, 10.8,
                                   557.7, 228.3, 998.0, 888.8, 119.6, 0.3,   0.6,   557.6, 339.3,
                                   888.0, 998.5, 778.9, 10.2,  117.6, 228.9, 668.4, 449.2, 0.2};
const std::vector<double> kPontiusX{150000,  300000,  450000,  600000,  750000,  900000,  1050000, 1200000,
                                    1350000, 1500000, 1650000, 1800000, 1950000, 2100000, 2250000, 2400000,
                                    2550000, 2700000, 2850000, 3000000, 150000,  300000,  450000,  600000,
                                    750000,  900000,  1050000, 1200000, 1350000, 1500000, 1650000, 1800000,
                                    1950000, 2100000, 2250000, 2400000, 2550000, 2700000, 2850000, 3000000};
const std::vector<double> kPontiusY{.11019,  .21956,  .32949,  .43899,  .54803,  .65694,  .76562,  .87487,
                                    .98292,  1.09146, 1.20001, 1.30822, 1.41599, 1.52399, 1.63194, 1.73947,
                                    1.84646, 1.95392, 2.06128, 2.16844, .11052,  .22018,  .32939,  .43886,
                                    .54798,  .65739,  .76596,  .87474,  .98300,  1.09150, 1.20004, 1.30818,
                                    1.41613, 1.52408, 1.63159, 1.73965, 1.84696, 1.95445, 2.06177, 2.16829};

TEST_P(ColumnPairsTest, FitTheCertifiedLine) {
  AddTable("NORRIS", {{U"y", kNorrisY}, {U"x", kNorrisX}});
  const QJPLIM_REGRESSION line = AskRegression(address, {"NORRIS"}, U"y", U"x");
  EXPECT_NEAR(line.intercept, -0.262323073774029, 1e-11);
  EXPECT_NEAR(line.slope, 1.00211681802045, 1e-13);
  EXPECT_NEAR(line.rSquare, 0.999993745883712, 1e-14);
  EXPECT_NEAR(std::sqrt(line.residual / 34), 0.884796396144373, 1e-10);
  const QJPLIM_REGRESSION other = AskRegression(address, {"NORRIS"}, U"x", U"y");
  EXPECT_NEAR(other.slope, line.rSquare / line.slope, 1e-12);
  for (const double unit : {1e-10, 1e10}) {
    std::vector<double> y = kNorrisY;
    for (double& value : y) value *= unit;
    const std::string table = unit < 1 ? "SMALL" : "LARGE";
    AddTable(table, {{U"y", y}, {U"x", kNorrisX}});
    const QJPLIM_REGRESSION same = AskRegression(address, {table}, U"y", U"x");
    EXPECT_NEAR(same.slope / unit, line.slope, 1e-13);
    EXPECT_NEAR(same.rSquare, line.rSquare, 1e-14);
  }
}

TEST_P(ColumnPairsTest, FitTheCertifiedCurve) {
  AddTable("PONTIUS", {{U"y", kPontiusY}, {U"x", kPontiusX}});
  for (const std::int32_t order : {2, -3}) {
    const QJPLIM_REG_CORR curve = AskCurves(address, {"PONTIUS"}, {}, {.order = order}).at(0);
    EXPECT_NEAR(curve.coefficients[0], 0.673565789473684E-03, 1e-13);
    EXPECT_NEAR(curve.coefficients[1], 0.732059160401003E-06, 1e-17);
    EXPECT_NEAR(curve.coefficients[2], -0.316081871345029E-14, 1e-24);
    EXPECT_EQ(curve.coefficients[3], 0);
    EXPECT_EQ(FieldText(curve.yName), U"y");
    EXPECT_EQ(FieldText(curve.xName), U"x");
  }
}

TEST_P(ColumnPairsTest, CorrelateOverTheRowsThatHaveBoth) {
  std::mt19937 random(2);
  std::normal_distribution normal;
  std::vector<std::vector<double>> columns(4);
  for (int row = 0; row < 5000; ++row) {
    const double common = normal(random);
    for (std::size_t i = 0; i < 3; ++i) {
      const double value = 1e6 + static_cast<double>(i) * common + normal(random);
      columns[i].push_back(random() % 10 == 0 ? kMissing : value);
    }
    columns[3].push_back(7.1);
  }
  AddTable("T", {{U"a", columns[0]}, {U"b", columns[1]}, {U"c", columns[2]}, {U"constant", columns[3]}});
  const std::vector<double> found = AskCorrelations(address, {"T"});
  ASSERT_EQ(found.size(), 10u);
  auto next = found.begin();
  for (std::size_t x = 0; x < 4; ++x) {
    for (std::size_t y = 0; y <= x; ++y, ++next) {
      if (x == 3) {
        EXPECT_TRUE(IsMissing(*next));
        continue;
      }
      double n = 0, sumX = 0, sumY = 0, xx = 0, yy = 0, xy = 0;
      for (std::size_t row = 0; row < 5000; ++row) {
        const double a = columns[x][row] - 1e6, b = columns[y][row] - 1e6;
        if (IsMissing(a) || IsMissing(b)) continue;
        ++n;
        sumX += a;
        sumY += b;
        xx += a * a;
        yy += b * b;
        xy += a * b;
      }
      const double expected =
          (xy - sumX * sumY / n) / std::sqrt((xx - sumX * sumX / n) * (yy - sumY * sumY / n));
      EXPECT_NEAR(*next, expected, 1e-11) << x << y;
    }
  }
}

TEST_P(ColumnPairsTest, DontCorrelateColumnsThatAreConstantInCommonRows) {
  constexpr std::size_t kConstants = 20;
  std::vector<std::vector<double>> columns(1 + kConstants);
  for (int row = 0; row < 300; ++row) {
    const bool isKnown = row % 3 == 0;
    columns[0].push_back(isKnown ? row % 7 + 0.1 : kMissing);
    for (std::size_t i = 1; i <= kConstants; ++i) {
      columns[i].push_back(isKnown ? static_cast<double>(i) / 7 : 100.25 * (row % 4));
    }
  }
  std::vector<Text> names;
  for (std::size_t i = 0; i < columns.size(); ++i) names.push_back(FromAscii("c" + std::to_string(i)));
  std::vector<Column> made;
  for (std::size_t i = 0; i < columns.size(); ++i) made.push_back({names[i], columns[i]});
  AddTable("T", made);
  const std::vector<double> found = AskCorrelations(address, {"T"});
  for (std::size_t i = 1; i <= kConstants; ++i) EXPECT_TRUE(IsMissing(found.at(i * (i + 1) / 2))) << i;
}

// Without loss of precision.
TEST_P(ColumnPairsTest, CorrelateFarFromZero) {
  const std::vector<double> x{9, 4, 12, 4, 2, 7, 5}, y{3, 1, 4, 1, 5, 9, 2};
  const struct { double begin, unit; } kColumns[] = {{1e14, 1}, {-1e14, 0.25}, {0, 1e299}, {1e15, 1}};
  int next = 0;
  for (const auto& [begin, unit] : kColumns) {
    std::vector<double> far;
    for (const double value : x) far.push_back(begin + unit * value);
    const std::string name = "T" + std::to_string(next++);
    AddTable(name, {{U"x", far}, {U"y", y}});
    EXPECT_NEAR(AskCorrelations(address, {name}).at(1), 0.213749536156385, 1e-12) << begin << ' ' << unit;
  }
}

// Values in rows that lack the other column must not matter.
TEST_P(ColumnPairsTest, CorrelateDespiteDistantValuesInOtherRows) {
  for (const double far : {1e8, -1e15, 1e300}) {
    AddTable("T",
             {{U"x", {9, 4, 12, 4, far, 2, 7, 5, kMissing}}, {U"y", {3, 1, 4, 1, kMissing, 5, 9, 2, -far}}});
    EXPECT_NEAR(AskCorrelations(address, {"T"}).at(1), 0.213749536156385, 1e-12) << far;
    AskDrop(address, "T");
  }
}

TEST_P(ColumnPairsTest, AreSortedByTheirFit) {
  const std::vector<double> a{1, 2, 3, 4, 5}, near{1, 2, 3, 4, 6}, far{3, 1, 4, 1, 5};
  AddTable("T", {{U"a", a}, {U"far", far}, {U"near", near}});
  const auto all = AskCurves(address, {"T"});
  ASSERT_EQ(all.size(), 3u);
  EXPECT_EQ(FieldText(all[2].yName), U"far");
  const auto best = AskCurves(address, {"T"}, {}, {.best = 1});
  ASSERT_EQ(best.size(), 1u);
  EXPECT_EQ(FieldText(best[0].xName), U"near");
  EXPECT_NEAR(best[0].correlation, std::sqrt(best[0].rSquare), 1e-15);
  EXPECT_EQ(AskCurves(address, {"T"}, {}, {.withFirst = true}).size(), 2u);
}

TEST_P(ColumnPairsTest, RefuseTextsAndNeedRows) {
  AddTable("T", {{U"x", {1}}, {U"y", {2}}});
  const auto statusOf = [&](TextView y, TextView x) {
    return StatusOfRequest([&] { AskRegression(address, {"T"}, y, x); });
  };
  EXPECT_EQ(statusOf(U"kind", U"x"), ZOLT_E_VAR_NOT_NUMERIC);
  EXPECT_EQ(statusOf(U"x", U"none"), ZOLT_E_VAR_NOT_FOUND);
  EXPECT_EQ(statusOf(U"", U"x"), ZOLT_E_NAME_EMPTY);
  const QJPLIM_REGRESSION none = AskRegression(address, {"T", U"x > 1"}, U"y", U"x");
  EXPECT_EQ(none.residual, 0);
  EXPECT_TRUE(IsMissing(none.slope));
  EXPECT_TRUE(IsMissing(AskCorrelations(address, {"T"}).at(1)));
}

double RowsOf(const ScatterResult& plot) {
  double rows = 0;
  for (const QJPLIM_POINT& point : plot.points) rows += point.value;
  return rows;
}

TEST_P(ColumnPairsTest, AreBinnedInScatterPlots) {
  std::vector<double> x, y, w;
  for (int i = 0; i < 1000; ++i) {
    x.push_back(i);
    y.push_back(i % 7 == 0 ? kMissing : 2 * i);
    w.push_back(i % 2);
  }
  AddTable("T", {{U"x", x}, {U"y", y}, {U"w", w}});
  const ScatterRequest query{
      .y = {.column = U"y", .pixels = 4}, .x = {.column = U"x", .pixels = 5}, .withLine = true};
  const ScatterResult plot = AskScatter(address, {"T"}, query).at(0);
  EXPECT_EQ(RowsOf(plot), 857);
  EXPECT_EQ(plot.plot.yBins, 4);
  EXPECT_EQ(plot.plot.xBins, 5);
  ASSERT_EQ(plot.line.size(), 1u);
  EXPECT_NEAR(plot.line[0].slope, 2, 1e-14);
  for (const QJPLIM_POINT& point : plot.points) {
    EXPECT_NEAR(point.y, 2 * point.x, 2 * plot.plot.xWidth + plot.plot.yWidth);
  }

  ScatterRequest part = query;  // rows outside the bounds are neither drawn nor fitted
  part.x.lowest = 100;
  part.x.highest = 199;
  EXPECT_EQ(RowsOf(AskScatter(address, {"T"}, part).at(0)), 86);
  AddTable("GIANT", {{U"x", {1, 2, 3, 4, 1e12}}, {U"y", {2, 4, 6, 9, 0}}});
  part.x.lowest = 1;
  part.x.highest = 4;
  const ScatterResult small = AskScatter(address, {"GIANT"}, part).at(0);
  EXPECT_NEAR(small.line.at(0).slope, 2.3, 1e-14);
  EXPECT_NEAR(small.line.at(0).rSquare, 26.45 / 26.75, 1e-14);
  ScatterRequest weighted = query;
  weighted.weight = U"w";
  weighted.aggregator = 0x8;
  EXPECT_EQ(RowsOf(AskScatter(address, {"T"}, weighted).at(0)), 429);
  EXPECT_TRUE(AskScatter(address, {"T", U"y = ."}, query).empty());
  part.x = query.x;  // the other axis has no bounds yet
  part.y.lowest = 0;
  part.y.highest = 1;
  EXPECT_TRUE(AskScatter(address, {"T", U"y = ."}, part).empty());
}

TEST_P(ColumnPairsTest, HaveStatisticsInEachCell) {
  // Cells with one row, with equal weights above and below 0, and with different weights.
  AddTable("T", {{U"x", {1, 2, 2, 3, 3, 4, 4, 4}},
                 {U"y", {1, 1, 1, 1, 1, 1, 1, 1}},
                 {U"w", {7, 2, 2, -2, -2, -1, 1, 3}}});
  const auto ask = [&](std::int32_t aggregator) {
    const ScatterRequest query{.y = {.column = U"y", .format = U"1."},
                               .x = {.column = U"x", .format = U"1."},
                               .weight = U"w",
                               .aggregator = aggregator};
    std::vector<double> values;
    const ScatterResult plot = AskScatter(address, {"T"}, query).at(0);
    for (const QJPLIM_POINT& point : plot.points) {
      values.push_back(IsMissing(point.value) ? 99 : std::round(point.value * 1e4) / 1e4);
    }
    return values;
  };
  using testing::ElementsAre;
  EXPECT_THAT(ask(0), ElementsAre(7, 2, -2, 1));
  EXPECT_THAT(ask(0x20), ElementsAre(0, 0, 0, 2));          // standard deviations
  EXPECT_THAT(ask(0x80), ElementsAre(0, 0, 0, 4));          // variances
  EXPECT_THAT(ask(0x40), ElementsAre(0, 0, 0, 1.1547));     // standard errors
  EXPECT_THAT(ask(0x20000), ElementsAre(0, 0, 0, 2));       // coefficients of variation
  EXPECT_THAT(ask(0x2000), ElementsAre(99, 99, 0, .866));   // t statistics
  EXPECT_THAT(ask(0x4000), ElementsAre(99, 99, 1, .4778));  // their p-values
}

TEST_P(ColumnPairsTest, AreDrawnByLevel) {
  AddTable("T", {{U"x", {5, 5, 7, 9}}, {U"y", {1, 2, 1, 1}}});
  const ScatterResult plot =
      AskScatter(address, {"T"}, {.y = {.column = U"y", .pixels = 2}, .x = {.column = U"x", .format = U"3."}})
          .at(0);
  EXPECT_THAT(plot.xLevels, testing::ElementsAre("  5", "  7", "  9"));
  EXPECT_EQ(plot.plot.xBins, 0);
  EXPECT_EQ(plot.plot.xWidth, 1);
  ASSERT_EQ(plot.points.size(), 4u);
  EXPECT_EQ(plot.points[2].x, 2);
}

TEST_P(ColumnPairsTest, AreDividedByCategories) {
  RowLayout layout;
  for (qjVar column : {NumericColumn(U"x"), CharacterColumn(U"kind", 3)}) {
    column.measure = 1;  // a class column
    column.format.clear();
    layout.AddVar(column);
  }
  layout.AddNumVar(U"y");
  TableUpload upload(address, "T", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  RowWriter writer(layout);
  for (const char* const kind : {"b", "a", "", "a"}) writer.Add(*kind ? -1 : -2).Add(kind).Add(1);
  upload.Send(writer.Take());
  upload.Finish();
  const ScatterResult plot =
      AskScatter(address, {"T"},
                 {.y = {.column = U"y", .pixels = 1}, .x = {.column = U"x"}, .category = U"kind"})
          .at(0);
  std::vector<std::pair<int, double>> rows;
  for (const QJPLIM_POINT& point : plot.points) rows.emplace_back(point.category, point.value);
  // Empty texts are a category, too.
  EXPECT_THAT(rows, testing::ElementsAre(std::pair(0, 1.0), std::pair(1, 2.0), std::pair(2, 1.0)));
  EXPECT_EQ(plot.plot.xBins, 2);  // levels; those of unformatted numbers are sorted by value
  EXPECT_THAT(plot.xLevels, testing::ElementsAre("          -2", "          -1"));

  // Level numbers must not depend on the selected rows, neither on an axis nor as categories.
  const Text names[] = {U"y", U"x", U"kind"};
  const ScatterRequest query{.y = {.pixels = 1}, .x = {.pixels = 1}, .category = U"kind"};
  const auto all = AskScatterMatrix(address, {"T", U"kind ~= 'a'"}, names, query);
  ASSERT_EQ(all.size(), 3u);
  for (const std::size_t i : {1, 2}) {
    EXPECT_THAT(all[i].xLevels, testing::ElementsAre("   ", "a  ", "b  "));
    ASSERT_EQ(all[i].points.size(), 1u);  // empty texts aren't drawn
    EXPECT_EQ(all[i].points[0].x, 2);
    EXPECT_EQ(all[i].points[0].category, 2);
  }
}

TEST_P(ColumnPairsTest, AreDrawnAsAMatrix) {
  AddTable("T", {{U"a", {1, 2, 3}}, {U"b", {3, 2, kMissing}}, {U"c", {kMissing, kMissing, kMissing}}});
  const Text names[] = {U"a", U"b", U"c"};
  const auto plots =
      AskScatterMatrix(address, {"T"}, names, {.y = {.pixels = 3}, .x = {.pixels = 3}, .withLine = true});
  ASSERT_EQ(plots.size(), 3u);
  EXPECT_EQ(RowsOf(plots[0]), 2);
  EXPECT_NEAR(plots[0].line.at(0).slope, -1, 1e-14);
  EXPECT_EQ(FieldText(plots[2].plot.yName), U"b");
  EXPECT_TRUE(plots[1].points.empty());
  EXPECT_EQ(plots[1].plot.xBins, 0);
  // A column can have different bins on the horizontal and the vertical axis.
  const auto others = AskScatterMatrix(address, {"T"}, names, {.y = {.pixels = 1}, .x = {.pixels = 3}});
  EXPECT_EQ(others[0].plot.yBins, 1);
  EXPECT_EQ(others[0].plot.xBins, 3);
  EXPECT_EQ(others[0].points.size(), 2u);

  // Some clients don't send the number of their bounds, but 1.
  Connection connection = Ask(MakeHeader(action::scatterPlotMatrix, "T"));
  connection.Authenticate();
  QJPLIM_SCATTERMATRIX_PARMS parameters{};
  parameters.varNameCount = 2;
  parameters.varNameChars = 4;
  connection.Write(parameters);
  connection.WriteText({U"a\0b\0", 4});
  for (const double bound : {0.0, 6.0}) {
    connection.Write(std::int32_t{1});
    connection.Write(std::array{bound, bound});
  }
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 1);
}

// A point of a scatter plot, with the category that determines its colour.
struct Point {
  double x, y;
  std::string category;
};
std::vector<Point> PointsOf(const PointRows& answer) {
  std::vector<Point> points;
  const auto& head = answer.head;
  for (const char* row = answer.rows.data(); std::cmp_less(points.size(), head.rows); row += head.rowLength) {
    Point& point = points.emplace_back();
    std::memcpy(&point.x, row, sizeof point.x);
    std::memcpy(&point.y, row + sizeof point.x, sizeof point.y);
    if (head.categoryWidth > 0) {
      point.category.assign(row + head.categoryOffset, static_cast<std::size_t>(head.categoryWidth));
    }
  }
  return points;
}

TEST_P(ColumnPairsTest, AreReturnedUnchanged) {
  AddTable("T", {{U"x", {1, kMissing, kMissing, 4}},
                 {U"y", {kMissing, MissingOfRank(5), 3, 4}},
                 {U"kind2", {1, 2, 3, 40}}});
  const Text names[] = {U"X", U"y"};
  const PointRows plain = AskPoints(address, {"T"}, names);
  EXPECT_EQ(plain.head.columns, 2);
  EXPECT_EQ(plain.head.rowLength, 16);
  EXPECT_EQ(plain.head.categoryOffset, -1);
  EXPECT_EQ(plain.head.categoryKind, -1);
  EXPECT_EQ(plain.head.categoryWidth, -1);
  EXPECT_EQ(plain.names, TextView(U"x\0y\0", 4));

  // Rows without any values are left out.
  std::vector<double> seen;
  for (const Point& point : PointsOf(plain)) seen.push_back(IsMissing(point.x) ? point.y + 10 : point.x);
  EXPECT_THAT(seen, testing::UnorderedElementsAre(1, 13, 4));
  EXPECT_EQ(AskPoints(address, {"T"}).head.columns, 3);
  EXPECT_EQ(AskPoints(address, {"T", U"x = 2"}, names).head.rows, 0);

  const PointRows texts = AskPoints(address, {"T", U"x = 4"}, names, U"KIND2", U"comma5.");
  EXPECT_EQ(texts.head.categoryKind, texts.head.kText);
  EXPECT_EQ(texts.head.rowLength, 24);
  EXPECT_EQ(texts.names, TextView(U"x\0y\0kind2\0", 10));
  EXPECT_EQ(PointsOf(texts).at(0).category, "   40");
  EXPECT_EQ(AskPoints(address, {"T"}, names, U"kind").head.categoryWidth, 3);
  EXPECT_EQ(AskPoints(address, {"T"}, names, U"x").head.categoryKind, texts.head.kNumeric);
}

TEST_P(ColumnPairsTest, AreReturnedRowByRow) {
  std::vector<double> x, y;
  for (int i = 0; i < 300'000; ++i) {
    x.push_back(i % 3 == 0 ? kMissing : i);
    y.push_back(i % 5 == 0 ? kMissing : i);
  }
  AddTable("T", {{U"x", x}, {U"y", y}});
  const PointRows answer = AskPoints(address, {"T", U"x ~= 7"});
  std::vector<bool> seen(x.size());
  for (const Point& point : PointsOf(answer)) {
    const double i = IsMissing(point.x) ? point.y : point.x;
    ASSERT_TRUE(IsMissing(point.x) || IsMissing(point.y) || point.x == point.y);
    ASSERT_FALSE(seen.at(static_cast<std::size_t>(i)));
    seen[static_cast<std::size_t>(i)] = true;
  }
  for (std::size_t i = 0; i < seen.size(); ++i) ASSERT_EQ(seen[i], i != 7 && (i % 3 != 0 || i % 5 != 0));
}

double NumberOf(const std::string& level) {
  double number;
  std::memcpy(&number, level.data(), sizeof number);
  return number;
}

// Lines of parallel coordinates plots: each connects the positions of its rows on all axes.
class LinesTest : public ColumnPairsTest {
 protected:
  LinesTest() {
    AddTable("T", {{U"many", {0, 2, 2.5, 8, 8, kMissing, 1, 3}},
                   {U"few", {1, 1, kMissing, MissingOfRank(2), 1, 1 + 1e-15, 1, 1}},
                   {U"one", {5, 5, 5, 5, 5, 5, 5, 5}}});
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, LinesTest, kProcesses);

TEST_P(LinesTest, GoThroughLevelsAndBins) {
  const ParallelCoordinatesResult found = AskParallelCoordinates(
      address, {"T"},
      {.columns = {U"many", U"few", U"kind"}, .bins = 4, .withRows = true, .withLevels = true});
  ASSERT_EQ(found.axes.size(), 3u);
  EXPECT_TRUE(found.axes[0].levels.empty());
  EXPECT_EQ(found.axes[0].lowest, 0);
  EXPECT_EQ(found.axes[0].highest, 8);
  // Numbers with the same text are separate levels, as is each kind of missing value.
  ASSERT_EQ(found.axes[1].levels.size(), 4u);
  EXPECT_EQ(MissingRank(NumberOf(found.axes[1].levels[1])), 2);
  EXPECT_EQ(NumberOf(found.axes[1].levels[2]), 1);
  EXPECT_EQ(found.axes[1].type, 1);
  EXPECT_THAT(found.axes[2].levels, testing::ElementsAre("   "));
  EXPECT_EQ(found.axes[2].type, 0);
  // 2 is the upper end of the first bin. Rows with missing values have no line.
  EXPECT_THAT(found.places, testing::ElementsAre(0, 2, 0, 1, 0, 0, 1, 2, 0, 3, 1, 0, 3, 2, 0));
  EXPECT_THAT(found.rows, testing::ElementsAre(3, 1, 1, 1, 1));
  EXPECT_THAT(found.levelRows, testing::ElementsAre(3, 2, 0, 2, 1, 1, 5, 0, 7));
  EXPECT_EQ(found.axes[0].fewestRows, 0);
  EXPECT_EQ(found.axes[0].mostRows, 3);

  const ParallelCoordinatesResult often =
      AskParallelCoordinates(address, {"T"}, {.columns = {U"many", U"few"}, .bins = 4, .leastRows = 2});
  EXPECT_THAT(often.rows, testing::ElementsAre(3));
  EXPECT_TRUE(
      AskParallelCoordinates(address, {"T", U"one = 1"}, {.columns = {U"many", U"few"}}).axes.empty());
}

TEST_P(LinesTest, AreReducedByFewerBins) {
  std::vector<double> a, b;
  for (int i = 0; i < 1000; ++i) {
    a.push_back(i);
    b.push_back(i * 617 % 1000);
  }
  AddTable("U", {{U"a", a}, {U"b", b}});
  const auto ask = [&](std::int32_t bins, std::int32_t most, std::int64_t level) {
    return AskParallelCoordinates(address, {"U"}, {.columns = {U"a", U"b"}, .bins = bins, .mostLines = most},
                                  level)
        .head;
  };
  EXPECT_EQ(ask(0, 0, 2).lines, 256);
  EXPECT_EQ(ask(0, 100, 2).bins, 8);
  EXPECT_EQ(ask(0, 100, 2).lines, 64);
  EXPECT_EQ(ask(0, 1, 2).bins, 1);
  EXPECT_EQ(ask(16, 100, 2).lines, 0);   // the client has fixed the number of bins
  EXPECT_EQ(ask(16, 100, 1).lines, 64);  // older clients let the server choose it
  EXPECT_EQ(ask(16, 100, 1).mostRows, std::int64_t{1} << 53);
}

TEST_P(LinesTest, RefuseInvalidParameters) {
  const auto statusOf = [&](const ParallelCoordinatesRequest& query) {
    return StatusOfRequest([&] { AskParallelCoordinates(address, {"T"}, query); });
  };
  const std::vector<Text> both{U"many", U"few"};
  EXPECT_EQ(statusOf({.columns = {U"many"}}), ZOLT_E_NAME_EMPTY);
  EXPECT_EQ(statusOf({.columns = both, .leastRows = 5, .mostRows = 3}), ZOLT_E_INVALID_ARGUMENT);
  EXPECT_EQ(statusOf({.columns = both, .mostRows = (std::int64_t{1} << 53) + 1}), ZOLT_E_BAD_PARM_VALUE);
  EXPECT_EQ(statusOf({.columns = both, .mostLines = -1}), ZOLT_E_BAD_PARM_VALUE);
  EXPECT_EQ(statusOf({.columns = both, .bins = -1}), ZOLT_E_BAD_PARM_VALUE);
  EXPECT_EQ(statusOf({.columns = std::vector<Text>(1001, U"few")}), ZOLT_E_NO_MEMORY);
}

}  // namespace
}  // namespace zolt
