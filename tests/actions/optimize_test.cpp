// Functions of rows, made as large as they can be.
#include <gmock/gmock.h>

#include <cmath>

#include "client/derived.h"
#include "tests/actions/models_fixture.h"

namespace zolt {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pointwise;
using testing::SizeIs;

class OptimizeTest : public ServiceTest {
 protected:
  std::vector<double> Estimates(const OptimizeQuestion& question, const Selection& rows = {"T"}) const {
    answer = AskOptimum(address, rows, question);
    return Numbers(answer, U"ParameterEstimates", U"Estimate");
  }
  StatusReply FailureOf(const OptimizeQuestion& question) const {
    return Failure([&] { AskOptimum(address, {"T"}, question); });
  }
  void AddLine() const {
    std::vector<double> x, y;
    for (int i = 0; i < 100; ++i) {
      x.push_back(i / 10.0);
      y.push_back(3 + 2 * x.back() + std::sin(i));
    }
    AddTable("T", {{U"x", x}, {U"y", y}});
  }

  static constexpr TextView kLine = U"r = y - a - b*x; _objfnc_ = -r*r;";
  mutable ModelAnswer answer;
};
INSTANTIATE_TEST_SUITE_P(Processes, OptimizeTest, kProcesses);

// Reference problems for nonlinear regression of the National Institute of Standards and Technology.
struct Problem {
  std::string_view name;
  TextView model;
  std::vector<double> y, x, certified;
  double squares;
  std::vector<double> starts[2];
};
const Problem kProblems[] = {
    {"Misra1a",
     U"b1*(1 - exp(-b2*x))",
     {10.07, 14.73, 17.94, 23.93, 29.61, 35.18, 40.02, 44.82, 50.76, 55.05, 61.01, 66.40, 75.47, 81.78},
     {77.6, 114.9, 141.1, 190.8, 239.9, 289.0, 332.8, 378.4, 434.8, 477.3, 536.8, 593.1, 689.1, 760.0},
     {2.3894212918E+02, 5.5015643181E-04},
     1.2455138894E-01,
     {{500, 0.0001}, {250, 0.0005}}},
    {"Chwirut2",
     U"exp(-b1*x)/(b2 + b3*x)",
     {92.9, 57.1,  31.05, 11.5875, 8.025, 63.6, 21.4,  14.25, 8.475, 63.8,  26.8, 16.4625, 7.125, 67.3,
      41,   21.15, 8.175, 81.5,    13.12, 59.9, 14.62, 32.9,  5.44,  12.56, 5.44, 32,      13.95, 75.8,
      20,   10.42, 59.5,  21.67,   8.55,  62,   20.2,  7.76,  3.75,  11.81, 54.7, 23.7,    11.55, 61.3,
      17.7, 8.74,  59.2,  16.3,    8.62,  81,   4.87,  14.62, 81.7,  17.17, 81.3, 28.9},
     {0.5,  1,    1.75, 3.75, 5.75, 0.875, 2.25, 3.25, 5.25, 0.75, 1.75, 2.75, 4.75, 0.625,
      1.25, 2.25, 4.25, 0.5,  3,    0.75,  3,    1.5,  6,    3,    6,    1.5,  3,    0.5,
      2,    4,    0.75, 2,    5,    0.75,  2.25, 3.75, 5.75, 3,    0.75, 2.5,  4,    0.75,
      2.5,  4,    0.75, 2.5,  4,    0.5,   6,    3,    0.5,  2.75, 0.5,  1.75},
     {1.6657666537E-01, 5.1653291286E-03, 1.2150007096E-02},
     5.1304802941E+02,
     {{0.1, 0.01, 0.02}, {0.15, 0.008, 0.010}}},
    {"MGH09",
     U"b1*(x**2 + x*b2)/(x**2 + x*b3 + b4)",
     {0.1957, 0.1947, 0.1735, 0.16, 0.0844, 0.0627, 0.0456, 0.0342, 0.0323, 0.0235, 0.0246},
     {4, 2, 1, 0.5, 0.25, 0.167, 0.125, 0.1, 0.0833, 0.0714, 0.0625},
     {1.9280693458E-01, 1.9128232873E-01, 1.2305650693E-01, 1.3606233068E-01},
     3.0750560385E-04,
     {{25, 39, 41.5, 39}, {0.25, 0.39, 0.415, 0.39}}},
    {"MGH10",
     U"b1*exp(b2/(x + b3))",
     {34780, 28610, 23650, 19630, 16370, 13720, 11540, 9744, 8261, 7030, 6005, 5147, 4427, 3820, 3307, 2872},
     {50, 55, 60, 65, 70, 75, 80, 85, 90, 95, 100, 105, 110, 115, 120, 125},
     {5.6096364710E-03, 6.1813463463E+03, 3.4522363462E+02},
     8.7945855171E+01,
     {{2, 400000, 25000}, {0.02, 4000, 250}}},
    {"MGH17",
     U"b1 + b2*exp(-x*b4) + b3*exp(-x*b5)",
     {0.844, 0.908, 0.932, 0.936, 0.925, 0.908, 0.881, 0.850, 0.818, 0.784, 0.751,
      0.718, 0.685, 0.658, 0.628, 0.603, 0.580, 0.558, 0.538, 0.522, 0.506, 0.490,
      0.478, 0.467, 0.457, 0.448, 0.438, 0.431, 0.424, 0.420, 0.414, 0.411, 0.406},
     {0,   10,  20,  30,  40,  50,  60,  70,  80,  90,  100, 110, 120, 130, 140, 150, 160,
      170, 180, 190, 200, 210, 220, 230, 240, 250, 260, 270, 280, 290, 300, 310, 320},
     {3.7541005211E-01, 1.9358469127E+00, -1.4646871366E+00, 1.2867534640E-02, 2.2122699662E-02},
     5.4648946975E-05,
     {{50, 150, -100, 1, 2}, {0.5, 1.5, -1, 0.01, 0.02}}},
    {"Thurber",
     U"(b1 + b2*x + b3*x**2 + b4*x**3)/(1 + b5*x + b6*x**2 + b7*x**3)",
     {80.574,   84.248,   87.264,   87.195,   89.076,   89.608,   89.868,   90.101,   92.405,   95.854,
      100.696,  101.060,  401.672,  390.724,  567.534,  635.316,  733.054,  759.087,  894.206,  990.785,
      1090.109, 1080.914, 1122.643, 1178.351, 1260.531, 1273.514, 1288.339, 1327.543, 1353.863, 1414.509,
      1425.208, 1421.384, 1442.962, 1464.350, 1468.705, 1447.894, 1457.628},
     {-3.067, -2.981, -2.921, -2.912, -2.840, -2.797, -2.702, -2.699, -2.633, -2.481, -2.363, -2.322, -1.501,
      -1.460, -1.274, -1.212, -1.100, -1.046, -0.915, -0.714, -0.566, -0.545, -0.400, -0.309, -0.109, -0.103,
      0.010,  0.119,  0.377,  0.790,  0.963,  1.006,  1.115,  1.572,  1.841,  2.047,  2.200},
     {1.2881396800E+03, 1.4910792535E+03, 5.8323836877E+02, 7.5416644291E+01, 9.6629502864E-01,
      3.9797285797E-01, 4.9727297349E-02},
     5.6427082397E+03,
     {{1000, 1000, 400, 40, 0.7, 0.3, 0.03}, {1300, 1500, 500, 75, 1, 0.4, 0.05}}},
    {"BoxBOD",
     U"b1*(1 - exp(-b2*x))",
     {109, 149, 149, 191, 213, 224},
     {1, 2, 3, 5, 7, 10},
     {2.1380940889E+02, 5.4723748542E-01},
     1.1680088766E+03,
     {{1, 1}, {100, 0.75}}},
    {"Rat43",
     U"b1/(1 + exp(b2 - b3*x))**(1/b4)",
     {16.08, 33.83, 65.80, 97.20, 191.55, 326.20, 386.87, 520.53, 590.03, 651.92, 724.93, 699.56, 689.96,
      637.56, 717.41},
     {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
     {6.9964151270E+02, 5.2771253025E+00, 7.5962938329E-01, 1.2792483859E+00},
     8.7864049080E+03,
     {{100, 10, 1, 1}, {700, 5, 0.75, 1.3}}},
};

// From both starts to the certified digits, or it says that it hasn't come there.
class ReferenceProblemsTest : public OptimizeTest {};
INSTANTIATE_TEST_SUITE_P(Processes, ReferenceProblemsTest, testing::Values(1));

TEST_P(ReferenceProblemsTest, AreSolved) {
  std::size_t solved = 0;
  for (const Problem& problem : kProblems) {
    const std::string table(problem.name);
    AddTable(table, {{U"y", problem.y}, {U"x", problem.x}});
    const Text program = U"r = y - (" + Text(problem.model) + U"); _objfnc_ = -r*r;";
    for (const std::vector<double>& start : problem.starts) {
      OptimizeQuestion question{.program = program};
      for (std::size_t i = 0; i < start.size(); ++i) {
        question.parameters.push_back({U"b" + FromAscii(std::to_string(i + 1)), {start[i]}});
      }
      const std::vector<double> estimates = Estimates(question, {table});
      const bool isDone = Numbers(answer, U"ConvergenceStatus", U"Status") == std::vector<double>{0};
      const double squares = Numbers(answer, U"FitStatistics", U"Value").at(0) / 2;
      if (!isDone) continue;
      EXPECT_NEAR(squares / problem.squares, 1, 1e-8) << table << " from " << start[0];
      ++solved;
      for (std::size_t i = 0; i < start.size(); ++i) {
        EXPECT_NEAR(estimates[i] / problem.certified[i], 1, 1e-6) << table << " b" << i + 1;
      }
    }
  }
  EXPECT_GE(solved, 14u);  // of 16
}

TEST_P(OptimizeTest, TellsAboutAMaximum) {
  AddLine();
  // The logarithm of a normal likelihood: its statistics are known from least squares.
  OptimizeQuestion question{
      .program = U"r = (y - a - b*x)/s; _objfnc_ = -0.5*(r*r + log(2*3.141592653589793)) - log(s);",
      .parameters = {{U"b", {1, 2}}, {U"a", {5}}, {U"unknown", {7, 8, 9}}, {U"s", {1, 0}}}};
  question.options.optimizeFlags = question.options.kHistory;
  const std::vector<double> estimates = Estimates(question);
  ASSERT_THAT(estimates, SizeIs(3));
  std::vector<double> x, y;
  double sx = 0, sy = 0, sxx = 0, sxy = 0, squares = 0;
  for (int i = 0; i < 100; ++i) {
    const double xi = i / 10.0, yi = 3 + 2 * xi + std::sin(i);
    x.push_back(xi), y.push_back(yi);
    sx += xi, sy += yi, sxx += xi * xi, sxy += xi * yi;
  }
  const double b = (sxy - sx * sy / 100) / (sxx - sx * sx / 100), a = (sy - b * sx) / 100;
  for (int i = 0; i < 100; ++i) squares += std::pow(y[i] - a - b * x[i], 2);
  const double s = std::sqrt(squares / 100);
  EXPECT_THAT(estimates, Pointwise(DoubleNear(1e-7), {b, a, s}));
  const std::vector<double> errors = Numbers(answer, U"ParameterEstimates", U"StdErr");
  EXPECT_NEAR(errors[0], s / std::sqrt(sxx - sx * sx / 100), 1e-7);
  EXPECT_NEAR(errors[2], s / std::sqrt(200), 1e-7);
  const double deviance = 100 * (std::log(2 * 3.141592653589793) + 1) + 200 * std::log(s);
  EXPECT_THAT(Numbers(answer, U"FitStatistics", U"Value"),
              Pointwise(DoubleNear(1e-7),
                        {deviance, deviance + 6, deviance + 600.0 / 96, deviance + 3 * std::log(100)}));
  // With a deviation of 0 there is no value. The first parameter varies fastest.
  EXPECT_THAT(Numbers(answer, U"Parameters", U"b"), ElementsAre(1, 2));
  const std::vector<double> values = Numbers(answer, U"IterHistory", U"Objective");
  EXPECT_EQ(values.front(), Numbers(answer, U"Parameters", U"Objective")[1]);
  EXPECT_NEAR(values.back(), deviance / 200, 1e-9);
  EXPECT_TRUE(IsMissing(Numbers(answer, U"IterHistory", U"Change").front()));

  question.options.optimizeFlags = question.options.kNoDerivatives;
  EXPECT_THAT(Estimates(question), Pointwise(DoubleNear(1e-4), {b, a, s}));
}

TEST_P(OptimizeTest, StaysWithinBoundsAndConstraints) {
  AddLine();
  OptimizeQuestion question{.program = Text(kLine), .parameters = {{U"a", {9}}, {U"b", {-9}}}};
  question.bounds = {{"b", BoundSpec::kAtMost, 1.5}};
  const std::vector<double> free = Estimates(question);
  EXPECT_EQ(free[1], 1.5);
  EXPECT_EQ(Numbers(answer, U"Parameters", U"b"), std::vector<double>{-9});
  question.bounds = {{"a", BoundSpec::kFixed, 4}};
  EXPECT_EQ(Estimates(question)[0], 4);
  EXPECT_EQ(Numbers(answer, U"ParameterEstimates", U"StdErr")[0], 0);
  EXPECT_EQ(Numbers(answer, U"Parameters", U"a"), std::vector<double>{4});

  question.bounds = {};
  question.constraints = {{{{"a", 1}, {"b", 2}}, LinearConstraint::kAtLeast, 10},
                          {{{"a", -1}, {"b", 1}}, LinearConstraint::kEqual, 0},
                          {{{"b", 1}}, LinearConstraint::kAtLeast, -50}};
  const std::vector<double> found = Estimates(question);
  EXPECT_NEAR(found[0], 10 / 3.0, 1e-12);
  EXPECT_NEAR(found[1], 10 / 3.0, 1e-12);
  const QJTable* const constraints = answer.Find(U"Constraints");
  ASSERT_NE(constraints, nullptr);
  EXPECT_EQ(constraints->Columns()[1].TextAt(0), "a 2b >= 10");
  EXPECT_EQ(constraints->Columns()[1].TextAt(1), "- a + b = 0");
  EXPECT_THAT(Numbers(*constraints, U"Active"), ElementsAre(1, 1, 0));

  question.constraints.push_back({{{"a", 1}}, LinearConstraint::kAtLeast, 5});
  question.bounds = {{"b", BoundSpec::kAtMost, 4}};
  EXPECT_EQ(FailureOf(question).status, ZOLT_E_INVALID_OPTION);
}

TEST_P(OptimizeTest, WorksOnPartitionsAndOnRowsInTheirOrder) {
  std::vector<double> g, y;
  for (int i = 0; i < 300; ++i) {
    g.push_back(i % 3);
    y.push_back(i % 3 == 2 ? kMissing : 10 * (i % 3) + i % 7);
  }
  AddTable("S", {{U"g", g}, {U"y", y}});
  Selection rows{"S"};
  rows.by.columns = {U"g"};
  const OptimizeQuestion mean{.program = U"_objfnc_ = -(y - m)**2;"};
  EXPECT_EQ(Failure([&] { AskOptimum(address, rows, mean); }).status, ZOLT_E_GROUPBY_896);
  rows.table = AskPartition(address, rows);
  const ModelAnswer byGroup = AskOptimum(address, rows, mean);
  ASSERT_THAT(byGroup.groups, SizeIs(3));
  std::map<double, std::vector<double>> means;
  for (std::size_t i = 0; i < 3; ++i) {
    means[std::stod(byGroup.groups[i].key)] = Numbers(byGroup, U"ParameterEstimates", U"Estimate", i);
  }
  double sums[2] = {};
  for (int i = 0; i < 300; ++i) sums[i % 3 == 1] += i % 3 == 2 ? 0 : y[i];
  EXPECT_THAT(means[0], ElementsAre(DoubleNear(sums[0] / 100, 1e-9)));
  EXPECT_THAT(means[1], ElementsAre(DoubleNear(sums[1] / 100, 1e-9)));
  EXPECT_THAT(means[2], IsEmpty());

  // All partitions at once: only their first and last rows count.
  const OptimizeQuestion ends{
      .program = U"if __first_in_partition or __last_in_partition then _objfnc_ = -(1 - m)**2;"};
  const ModelAnswer whole = AskOptimum(address, rows, ends);
  ASSERT_THAT(whole.groups, SizeIs(1));
  const double bic = Numbers(whole, U"FitStatistics", U"Value").at(3);
  EXPECT_NEAR(bic, std::log(6), 1e-9);
}

TEST_P(OptimizeTest, SaysWhatIsWrong) {
  AddLine();
  const std::pair<TextView, Status> wrong[] = {
      {U"", ZOLT_E_873},
      {U"z = a*x;", ZOLT_E_888},
      {U"_objfnc_ = x;", ZOLT_E_889},
      {U"_objfnc_ = length(put(a, 8.2));", ZOLT_E_88A},
      {U"_objfnc_ = log(-1 - a*a);", ZOLT_E_88B},
      {U"do while (1 = 1); i = i + 1; end; _objfnc_ = -a*a;", ZOLT_E_88B},
  };
  for (const auto& [program, status] : wrong) {
    EXPECT_EQ(FailureOf({.program = Text(program)}).status, status)
        << CreateTranscoder(kUtf8)->Encode(program);
  }
  EXPECT_EQ(FailureOf({.program = Text(kLine), .parameters = {{U"x", {}}}}).status, ZOLT_E_886);
  EXPECT_EQ(FailureOf({.program = Text(kLine), .parameters = {{U"r", {}}}}).status, ZOLT_E_887);
  const OptimizeQuestion::Constraint strange{{{"c", 1}}, LinearConstraint::kEqual, 0};
  EXPECT_EQ(FailureOf({.program = Text(kLine), .constraints = {strange}}).status, ZOLT_E_8B8);
  ExpectService();

  OptimizeQuestion empty{.program = Text(kLine)};
  EXPECT_EQ(Failure([&] { AskOptimum(address, {"T", U"x > 99"}, empty); }).status, ZOLT_E_88B);
  empty.options.optimizeFlags = empty.options.kEmptyIsFine;
  EXPECT_THAT(AskOptimum(address, {"T", U"x > 99"}, empty).groups[0].tables, IsEmpty());
}

}  // namespace
}  // namespace zolt
