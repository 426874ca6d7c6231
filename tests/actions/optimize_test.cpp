// Optimization of functions of rows.
#include <gmock/gmock.h>

#include <cmath>

#include "client/derived.h"
#include "tests/actions/models_fixture.h"
#include "tests/actions/nonlinear_problems.h"

namespace zolt {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pointwise;
using testing::SizeIs;

class OptimizeTest : public ServiceTest {
 protected:
  std::vector<double> Estimates(const OptimizeRequest& query, const Selection& rows = {"T"}) const {
    answer = AskOptimum(address, rows, query);
    return Numbers(answer, U"ParameterEstimates", U"Estimate");
  }
  StatusReply FailureReply(const OptimizeRequest& query) const {
    return Failure([&] { AskOptimum(address, {"T"}, query); });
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
  mutable ModelResult answer;
};
INSTANTIATE_TEST_SUITE_P(Processes, OptimizeTest, kProcesses);

// From both starting points, the search must reach the certified digits or report that it hasn't converged.
class ReferenceProblemsTest : public OptimizeTest {};
INSTANTIATE_TEST_SUITE_P(Processes, ReferenceProblemsTest, testing::Values(1));

TEST_P(ReferenceProblemsTest, AreSolved) {
  std::size_t solved = 0;
  for (const Problem& problem : kProblems) {
    const std::string table(problem.name);
    std::vector<double> x = problem.x;
    while (x.size() < problem.y.size()) x.push_back(static_cast<double>(x.size() + 1));
    AddTable(table, {{U"y", problem.y}, {U"x", x}});
    const Text program = U"r = y - (" + Text(problem.model) + U"); _objfnc_ = -r*r;";
    for (const std::vector<double>& start : problem.starts) {
      OptimizeRequest query{.program = program};
      for (std::size_t i = 0; i < start.size(); ++i) {
        query.parameters.push_back({U"b" + FromAscii(std::to_string(i + 1)), {start[i]}});
      }
      const std::vector<double> estimates = Estimates(query, {table});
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
  EXPECT_GE(solved, 20u);  // of 22
}

TEST_P(OptimizeTest, ReportsTheMaximum) {
  AddLine();
  // The logarithm of a normal likelihood, whose statistics are known from least squares.
  OptimizeRequest query{
      .program = U"r = (y - a - b*x)/s; _objfnc_ = -0.5*(r*r + log(2*3.141592653589793)) - log(s);",
      .parameters = {{U"b", {1, 2}}, {U"a", {5}}, {U"unknown", {7, 8, 9}}, {U"s", {1, 0}}}};
  query.options.optimizeFlags = query.options.kHistory;
  const std::vector<double> estimates = Estimates(query);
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
  // The function is undefined for a deviation of 0. The first parameter varies fastest.
  EXPECT_THAT(Numbers(answer, U"Parameters", U"b"), ElementsAre(1, 2));
  const std::vector<double> values = Numbers(answer, U"IterHistory", U"Objective");
  EXPECT_EQ(values.front(), Numbers(answer, U"Parameters", U"Objective")[1]);
  EXPECT_NEAR(values.back(), deviance / 200, 1e-9);
  EXPECT_TRUE(IsMissing(Numbers(answer, U"IterHistory", U"Change").front()));

  query.options.optimizeFlags = query.options.kNoDerivatives;
  EXPECT_THAT(Estimates(query), Pointwise(DoubleNear(1e-4), {b, a, s}));
}

// Enzyme kinetics, compared with R's optim and optimHess.
TEST_P(OptimizeTest, ComputesStandardErrorsOfALikelihood) {
  AddTable("T", {{U"x", {.02, .02, .06, .06, .11, .11, .22, .22, .56, .56, 1.1, 1.1}},
                 {U"y", {76, 47, 97, 107, 123, 139, 159, 152, 191, 201, 207, 200}}});
  const OptimizeRequest query{.program = U"_objfnc_ = -((y - v*x/(k + x))/s)**2/2 - log(s);",
                              .parameters = {{U"v", {160}}, {U"k", {0.05}}, {U"s", {10}}}};
  EXPECT_THAT(Estimates(query), ElementsAre(DoubleNear(212.68374, 1e-4), DoubleNear(0.06412128, 1e-7),
                                            DoubleNear(9.981019, 1e-5)));
  EXPECT_THAT(
      Numbers(answer, U"ParameterEstimates", U"StdErr"),
      ElementsAre(DoubleNear(6.53675, 1e-4), DoubleNear(0.007952212, 1e-7), DoubleNear(2.037367, 1e-5)));
}

// The rows that fit worst at the starting point become undefined if a parameter goes too far. This must not
// count as an improvement.
TEST_P(OptimizeTest, IgnoresGainsFromUndefinedRows) {
  std::vector<double> x, y;
  for (int i = 0; i < 100; ++i) {
    x.push_back(i / 10.0);
    y.push_back(std::log(x.back() + 0.05));
  }
  AddTable("T", {{U"x", x}, {U"y", y}});
  OptimizeRequest query{.program = U"_objfnc_ = -(y - log(x + b))**2;"};
  EXPECT_THAT(Estimates(query), ElementsAre(DoubleNear(0.05, 1e-9)));
  // A starting point at which fewer rows are defined must not count as better either.
  query.parameters = {{U"b", {-0.15, 1}}};
  EXPECT_THAT(Estimates(query), ElementsAre(DoubleNear(0.05, 1e-9)));
}

TEST_P(OptimizeTest, EscapesSaddlePoints) {
  AddLine();
  // Starts between two minima, where the gradient is 0.
  OptimizeRequest query{.program = U"_objfnc_ = -(a*a - 4)**2;", .parameters = {{U"a", {0}}}};
  EXPECT_NEAR(std::abs(Estimates(query)[0]), 2, 1e-6);
  // Starts where gradient and curvature are 0.
  query = {.program = U"_objfnc_ = m**3 - (a - 1)**2;", .parameters = {{U"m", {0}}, {U"a", {0}}}};
  query.bounds = {{"m", BoundSpec::kAtMost, 5}};
  EXPECT_THAT(Estimates(query), ElementsAre(DoubleNear(5, 1e-9), DoubleNear(1, 1e-6)));
  // Of equally good solutions, the one with the smallest parameters is returned.
  query = {.program = U"_objfnc_ = -(y - a - b)**2;", .parameters = {{U"a", {100}}, {U"b", {-50}}}};
  const std::vector<double> found = Estimates(query);
  EXPECT_NEAR(found[0] / found[1], 1, 0.01);
  EXPECT_TRUE(IsMissing(Numbers(answer, U"ParameterEstimates", U"StdErr")[0]));
}

// Relative convergence criteria must work if the function is 0 at the start.
TEST_P(OptimizeTest, ConvergesFromAnInitialValueOfZero) {
  AddLine();
  const auto isDone = [&] { return Numbers(answer, U"ConvergenceStatus", U"Status").at(0) == 0; };
  OptimizeRequest query{.program = U"_objfnc_ = 3*m;", .parameters = {{U"m", {0}}}};
  query.bounds = {{"m", BoundSpec::kAtMost, 5}};
  EXPECT_THAT(Estimates(query), ElementsAre(DoubleNear(5, 1e-9)));
  EXPECT_TRUE(isDone());
  query.bounds = {};
  for (const TextView endless : {U"_objfnc_ = 3*m;", U"_objfnc_ = 3*m - 1;", U"_objfnc_ = m*m + m;"}) {
    query.program = endless;
    Estimates(query);
    EXPECT_FALSE(isDone()) << ToUtf8(endless);
  }
}

// The clause selects half of the rows, which have the same mean as all.
TEST_P(OptimizeTest, ReportsTheMeanOverSelectedRows) {
  AddLine();
  OptimizeRequest query{.program = U"_objfnc_ = -(m - 1)**2;", .parameters = {{U"m", {3}}}};
  query.options.optimizeFlags = query.options.kHistory;
  for (const TextView where : {U"", U"x < 5"}) {
    Estimates(query, {.table = "T", .where = Text(where)});
    EXPECT_NEAR(Numbers(answer, U"Parameters", U"Objective").at(0), 4, 1e-12);
    EXPECT_NEAR(Numbers(answer, U"IterHistory", U"Objective").at(0), 4, 1e-12);
  }
}

TEST_P(OptimizeTest, StaysWithinBoundsAndConstraints) {
  AddLine();
  OptimizeRequest query{.program = Text(kLine), .parameters = {{U"a", {9}}, {U"b", {-9}}}};
  query.bounds = {{"b", BoundSpec::kAtMost, 1.5}};
  const std::vector<double> free = Estimates(query);
  EXPECT_EQ(free[1], 1.5);
  EXPECT_EQ(Numbers(answer, U"Parameters", U"b"), std::vector<double>{-9});
  query.bounds = {{"a", BoundSpec::kFixed, 4}};
  EXPECT_EQ(Estimates(query)[0], 4);
  EXPECT_EQ(Numbers(answer, U"ParameterEstimates", U"StdErr")[0], 0);
  EXPECT_EQ(Numbers(answer, U"Parameters", U"a"), std::vector<double>{4});

  query.bounds = {};
  query.constraints = {{{{"a", 1}, {"b", 2}}, LinearConstraint::kAtLeast, 10},
                       {{{"a", -1}, {"b", 1}}, LinearConstraint::kEqual, 0},
                       {{{"b", 1}}, LinearConstraint::kAtLeast, -50}};
  const std::vector<double> found = Estimates(query);
  EXPECT_NEAR(found[0], 10 / 3.0, 1e-12);
  EXPECT_NEAR(found[1], 10 / 3.0, 1e-12);
  const QJTable* const constraints = answer.Find(U"Constraints");
  ASSERT_NE(constraints, nullptr);
  EXPECT_EQ(constraints->Columns()[1].TextAt(0), "a 2b >= 10");
  EXPECT_EQ(constraints->Columns()[1].TextAt(1), "- a + b = 0");
  EXPECT_THAT(Numbers(*constraints, U"Active"), ElementsAre(1, 1, 0));

  query.constraints.push_back({{{"a", 1}}, LinearConstraint::kAtLeast, 5});
  query.bounds = {{"b", BoundSpec::kAtMost, 4}};
  EXPECT_EQ(FailureReply(query).status, ZOLT_E_INVALID_OPTION);
}

// Beyond an active bound the curvature may have the other sign, which doesn't matter for the optimum at the
// bound.
TEST_P(OptimizeTest, ConvergesAtActiveBounds) {
  AddLine();
  OptimizeRequest query{.program = U"r = (y - a - b*x)/exp(c); _objfnc_ = -0.5*r*r - c;",
                        .parameters = {{U"a", {1}}, {U"b", {0.5}}, {U"c", {0.1}}}};
  double mean = 0, squares = 0;
  const auto restOf = [](int i) { return 3 + 2 * (i / 10.0) + std::sin(i) - 1.5 * (i / 10.0); };
  for (int i = 0; i < 100; ++i) mean += restOf(i) / 100;
  for (int i = 0; i < 100; ++i) squares += std::pow(restOf(i) - mean, 2);
  const double deviation = std::sqrt(squares / 100);
  const auto expectBest = [&] {
    EXPECT_THAT(Estimates(query), Pointwise(DoubleNear(1e-6), {mean, 1.5, std::log(deviation)}));
    EXPECT_EQ(Numbers(answer, U"ConvergenceStatus", U"Status"), std::vector<double>{0});
    EXPECT_THAT(Numbers(answer, U"ParameterEstimates", U"StdErr"),
                Pointwise(DoubleNear(1e-6), {deviation / 10, 0.0, std::sqrt(0.005)}));
  };
  query.bounds = {{"b", BoundSpec::kAtMost, 1.5}};
  expectBest();
  query.bounds = {};
  query.constraints = {{{{"b", 2}}, LinearConstraint::kEqual, 3}};
  expectBest();
}

TEST_P(OptimizeTest, OptimizesPartitionsAndOrderedRows) {
  std::vector<double> g, y;
  for (int i = 0; i < 300; ++i) {
    g.push_back(i % 3);
    y.push_back(i % 3 == 2 ? kMissing : 10 * (i % 3) + i % 7);
  }
  AddTable("S", {{U"g", g}, {U"y", y}});
  Selection rows{"S"};
  rows.by.columns = {U"g"};
  const OptimizeRequest mean{.program = U"_objfnc_ = -(y - m)**2;"};
  EXPECT_EQ(Failure([&] { AskOptimum(address, rows, mean); }).status, ZOLT_E_TABLE_NOT_PARTITIONED);
  rows.table = AskPartition(address, rows);
  const ModelResult byGroup = AskOptimum(address, rows, mean);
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

  // All partitions together: only their first and last rows count.
  const OptimizeRequest ends{
      .program = U"if __first_in_partition or __last_in_partition then _objfnc_ = -(1 - m)**2;"};
  const ModelResult whole = AskOptimum(address, rows, ends);
  ASSERT_THAT(whole.groups, SizeIs(1));
  const double bic = Numbers(whole, U"FitStatistics", U"Value").at(3);
  EXPECT_NEAR(bic, std::log(6), 1e-9);
}

TEST_P(OptimizeTest, ReportsInvalidPrograms) {
  AddLine();
  const std::pair<TextView, Status> wrong[] = {
      {U"", ZOLT_E_PROGRAM_MISSING},
      {U"z = a*x;", ZOLT_E_PROGRAM_WITHOUT_OBJECTIVE},
      {U"_objfnc_ = x;", ZOLT_E_PROGRAM_WITHOUT_PARAMETER},
      {U"_objfnc_ = length(put(a, 8.2));", ZOLT_E_PROGRAM_NOT_DIFFERENTIABLE},
      {U"_objfnc_ = log(-1 - a*a);", ZOLT_E_NO_START_POINT},
      {U"do while (1 = 1); i = i + 1; end; _objfnc_ = -a*a;", ZOLT_E_NO_START_POINT},
  };
  for (const auto& [program, status] : wrong) {
    EXPECT_EQ(FailureReply({.program = Text(program)}).status, status) << ToUtf8(program);
  }
  EXPECT_EQ(FailureReply({.program = Text(kLine), .parameters = {{U"x", {}}}}).status,
            ZOLT_E_PARAMETER_IS_COLUMN);
  EXPECT_EQ(FailureReply({.program = Text(kLine), .parameters = {{U"r", {}}}}).status,
            ZOLT_E_PROGRAM_ASSIGNS_PARAMETER);
  const OptimizeRequest::Constraint strange{{{"c", 1}}, LinearConstraint::kEqual, 0};
  EXPECT_EQ(FailureReply({.program = Text(kLine), .constraints = {strange}}).status, ZOLT_E_CONSTRAINT_NAME);
  ExpectService();

  OptimizeRequest empty{.program = Text(kLine)};
  EXPECT_EQ(Failure([&] { AskOptimum(address, {"T", U"x > 99"}, empty); }).status, ZOLT_E_NO_START_POINT);
  empty.options.optimizeFlags = empty.options.kEmptyIsFine;
  EXPECT_THAT(AskOptimum(address, {"T", U"x > 99"}, empty).groups[0].tables, IsEmpty());
}

}  // namespace
}  // namespace zolt
