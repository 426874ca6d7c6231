/*
 * Tests a minimizer with optional bounds on each variable, which works on a state structure and
 * calls back for function values and reports. Problem owns the vectors that the state points to,
 * and counts evaluations and collects reports. Most tests choose a function and a start, adjust
 * limits or tolerances in the state, call Run, and then check the status, the counters and the
 * final point. Others call the steps of an iteration one by one, try the step formula of the line
 * search alone, or divide the variables among threads.
 */
#include "numeric/optimize/lbfgs.h"

#include <gmock/gmock.h>

#include <barrier>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

#include "numeric/optimize/line_search.h"
#include "numeric/optimize/variables.h"

namespace zolt {
namespace {

using Function = std::function<double(const std::vector<double>& x, std::vector<double>& g)>;

// A minimization problem with its state and results.
struct Problem {
  Function function;
  std::vector<double> x;
  // The initializers here and below use the size of x, so x must stay declared before them.
  std::vector<double> g = std::vector<double>(x.size());
  std::vector<double> lower = std::vector<double>(x.size()), upper = lower;
  std::vector<std::int32_t> kind = std::vector<std::int32_t>(x.size());
  double f = 0;
  // Counting starts at 1, so 0 means that no evaluation fails.
  int failAt = 0;  // number of the evaluation that fails
  int calls = 0;
  std::vector<LbfgsReport> reports;
  LbfgsState state;

  // The state keeps pointers to this object and to its vectors. A Problem must therefore not be
  // copied or moved, and its vectors must not be reallocated, before the last run.
  Problem(Function f0, std::vector<double> start) : function(std::move(f0)), x(std::move(start)) {
    state.n = std::ssize(x);
    state.x = x.data();
    state.kind = kind.data();
    state.lower = lower.data();
    state.upper = upper.data();
    state.f = &f;
    state.g = g.data();
    state.user = this;
    state.evaluate = [](void* user) {
      auto& problem = *static_cast<Problem*>(user);
      // A result other than 0 reports a failure. It leaves f and g as they were at the previous
      // evaluation.
      if (++problem.calls == problem.failAt) return 1;
      problem.f = problem.function(problem.x, problem.g);
      return 0;
    };
    state.report = [](LbfgsReport* report) {
      // The report is copied, so the tests can read it after the run.
      static_cast<Problem*>(report->user)->reports.push_back(*report);
    };
    state.m = 5;
    state.factr = 10;
    state.pgtol = 1e-10;
  }
  void Bound(std::size_t i, double low, double high) {
    // Kind is a set of bits: 1 for a lower and 2 for an upper bound. The default of 0 leaves a
    // variable free, whatever its limits say.
    kind[i] = 3;
    lower[i] = low;
    upper[i] = high;
  }
  std::int32_t Run() { return qjplimzlbfgs(&state); }
};

double Square(double x) { return x * x; }

// The minimum is 0, where all variables are 1. The weights run from 1 to 7, so the curvature
// differs between variables.
double Quadratic(const std::vector<double>& x, std::vector<double>& g) {
  double f = 0;
  for (std::size_t i = 0; i < x.size(); ++i) {
    const double weight = 1 + static_cast<double>(i % 7);
    f += weight * Square(x[i] - 1) / 2;
    g[i] = weight * (x[i] - 1);
  }
  return f;
}

// The minimum is 0, where all variables are 1. Each term couples two neighbours and adds to both
// of their gradients, so g must be cleared first. The derivative of 4 * off^2 by x[i - 1] is 8 *
// off * (-2 * x[i - 1]), which gives the factor 16.
double Rosenbrock(const std::vector<double>& x, std::vector<double>& g) {
  double f = Square(x[0] - 1);
  g.assign(x.size(), 0);
  g[0] = 2 * (x[0] - 1);
  for (std::size_t i = 1; i < x.size(); ++i) {
    const double off = x[i] - Square(x[i - 1]);
    f += 4 * Square(off);
    g[i] += 8 * off;
    g[i - 1] -= 16 * off * x[i - 1];
  }
  return f;
}

bool HasConverged(const Problem& problem) {
  return problem.state.status == kLbfgsGradientConverged || problem.state.status == kLbfgsValueConverged;
}

TEST(Lbfgs, MinimizesABoundedRosenbrockFunction) {
  Problem problem(Rosenbrock, std::vector<double>(25, 3));
  // The lower bound of every other variable is exactly its solution, so the search must end on
  // these bounds and still reach a value of 0.
  for (std::size_t i = 0; i < 25; ++i) problem.Bound(i, i % 2 == 0 ? 1 : -100, 100);
  ASSERT_EQ(problem.Run(), 0);
  EXPECT_TRUE(HasConverged(problem)) << problem.state.status;
  EXPECT_LT(problem.f, 1e-13);
  EXPECT_LT(problem.state.evals, 60);
  EXPECT_EQ(problem.state.evals, problem.calls);
  // There is one report for the start and one for each iteration.
  EXPECT_EQ(std::ssize(problem.reports), problem.state.iter + 1);
  EXPECT_EQ(problem.reports.back().value, problem.f);
}

// At the solution the gradient of free variables is 0, and for variables at a bound it points outwards.
TEST(Lbfgs, SupportsEveryKindOfBound) {
  constexpr double kFlat = 1e-4;  // values near 1000 hide gradients of 1e-6
  for (const int seed : {1, 2, 3, 4, 5, 6, 7, 8}) {
    SCOPED_TRACE(seed);
    constexpr std::size_t n = 60;
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> uniform(-2, 3);
    Problem problem(seed % 2 == 0 ? Quadratic : Rosenbrock, std::vector<double>(n, 0.5));
    for (std::size_t i = 0; i < n; ++i) {
      // All four kinds occur. The start of 0.5 can lie outside the random bounds, so the search
      // must first move it inside. Every tenth variable has equal limits, which fix it if it has
      // both bounds.
      problem.kind[i] = static_cast<int>(random() % 4);
      problem.lower[i] = uniform(random);
      problem.upper[i] = i % 10 == 0 ? problem.lower[i] : problem.lower[i] + 2;
    }
    problem.state.pgtol = kFlat;
    ASSERT_EQ(problem.Run(), 0);
    EXPECT_TRUE(HasConverged(problem)) << problem.state.status;
    for (std::size_t i = 0; i < n; ++i) {
      const double infinity = std::numeric_limits<double>::infinity(), g = problem.g[i];
      // A bound that doesn't exist is infinitely far away, which reduces the checks below to one
      // of the gradient alone.
      const double down = problem.kind[i] & 1 ? problem.x[i] - problem.lower[i] : infinity;
      const double up = problem.kind[i] & 2 ? problem.upper[i] - problem.x[i] : infinity;
      EXPECT_GE(down, 0) << i;
      EXPECT_GE(up, 0) << i;
      // A positive gradient is allowed only at the lower bound, and by the next check a negative
      // one only at the upper bound. A variable 0.3 above its lower bound with a gradient of 0.01
      // fails, since the smaller of the two exceeds 1e-4.
      EXPECT_LE(std::min(down, g), kFlat) << i;
      EXPECT_GE(std::max(-up, g), -kFlat) << i;
    }
  }
}

// Test functions from Moré and Thuente's paper, whose slopes are flat, steep or oscillating.
struct Curve {
  const char* name;
  std::function<double(double)> value, slope;
};

double Gamma(double beta) { return std::sqrt(1 + Square(beta)) - beta; }

Curve Yanai(const char* name, double b1, double b2) {
  return {name,
          [=](double a) {
            return Gamma(b1) * std::sqrt(Square(1 - a) + Square(b2)) +
                   Gamma(b2) * std::sqrt(Square(a) + Square(b1));
          },
          [=](double a) {
            return Gamma(b1) * (a - 1) / std::sqrt(Square(1 - a) + Square(b2)) +
                   Gamma(b2) * a / std::sqrt(Square(a) + Square(b1));
          }};
}

std::vector<Curve> Curves() {
  // The sine is multiplied by 0.99 / kWave, so its slope is at most 0.99. Left of the corner the
  // total slope is between -1.99 and -0.01: it gets almost flat but never changes its sign.
  constexpr double kWave = 39 * std::numbers::pi / 2;
  // Two lines with slopes -1 and 1, joined by a parabola around 1, plus an oscillation.
  const auto corner = [](double a) {
    // The parabola meets the lines smoothly: at 0.99 it is 0.0001 / 0.02 + 0.005 = 0.01, with a
    // slope of -1.
    return a <= 0.99 ? 1 - a : a >= 1.01 ? a - 1 : Square(a - 1) / 0.02 + 0.005;
  };
  const auto cornerSlope = [](double a) { return a <= 0.99 ? -1 : a >= 1.01 ? 1 : (a - 1) / 0.01; };
  return {
      {"1", [](double a) { return -a / (a * a + 2); },
       [](double a) { return (a * a - 2) / Square(a * a + 2); }},
      {"2", [](double a) { return std::pow(a + 0.004, 5) - 2 * std::pow(a + 0.004, 4); },
       [](double a) { return 5 * std::pow(a + 0.004, 4) - 8 * std::pow(a + 0.004, 3); }},
      {"3", [=](double a) { return corner(a) + 2 * 0.99 / (39 * std::numbers::pi) * std::sin(kWave * a); },
       [=](double a) { return cornerSlope(a) + 0.99 * std::cos(kWave * a); }},
      Yanai("4", 0.001, 0.001),
      Yanai("5", 0.01, 0.001),
      Yanai("6", 0.001, 0.01)};
}

TEST(CubicStep, FindsTheMinimumOfAParabolaBetweenTrials) {
  const double stepMin = 0, stepMax = 10;
  // A trial consists of step, value and slope: (0 - 2)^2 = 4 and 2 * (0 - 2) = -4.
  Trial best{0, 4, -4}, other = best;  // for (step - 2)^2
  const Trial trial{3, 1, 2};
  CubicStepArgs args{0, 0, &stepMax, &stepMin, &best, &other, &trial};
  EXPECT_EQ(ComputeNextStepFromCubic(&args), 0);
  // A cubic through two points of a parabola, with their slopes, is the parabola itself, so the
  // step is exact. The slopes -4 and 2 have different signs, so the minimum is bracketed. The
  // trial has the lower value, 1 instead of 4, and becomes the best, while the former best becomes
  // the other end.
  EXPECT_EQ(args.newStep, 2);
  EXPECT_EQ(args.bracketed, 1);
  EXPECT_EQ(best.step, 3);
  EXPECT_EQ(other.step, 0);
}

TEST(Lbfgs, MinimizesMoreAndThuentesFunctions) {
  for (const Curve& curve : Curves()) {
    SCOPED_TRACE(curve.name);
    for (const double start : {0.0, 0.9, 3.0}) {
      Problem problem(
          [&](const std::vector<double>& x, std::vector<double>& g) {
            g[0] = curve.slope(x[0]);
            return curve.value(x[0]);
          },
          {start});
      ASSERT_EQ(problem.Run(), 0);
      EXPECT_TRUE(HasConverged(problem)) << problem.state.status;
      EXPECT_LT(std::abs(problem.g[0]), 1e-6) << start;
    }
  }
}

TEST(Lbfgs, HandlesGradientsOfAnySize) {
  for (const double scale : {1e-3, 1e9, 1e15}) {
    for (const bool isBounded : {false, true}) {
      SCOPED_TRACE(scale);
      Problem problem(
          [=](const std::vector<double>& x, std::vector<double>& g) {
            const double f = Quadratic(x, g);
            // Scaling value and gradient together leaves the solution at 1. At 1e15, an x that is
            // off by one rounding unit, 2.2e-16, already has a gradient of about 0.2, far above
            // pgtol, so convergence of the value has to count as well.
            for (double& each : g) each *= scale;
            return scale * f;
          },
          {2, -3, 8});
      if (isBounded) problem.Bound(0, 0, 100);
      EXPECT_EQ(problem.Run(), 0);
      EXPECT_TRUE(HasConverged(problem)) << problem.state.status;
      for (const double x : problem.x) EXPECT_NEAR(x, 1, 1e-6);
    }
  }
}

// Near the solution rounding errors exceed the gradient: line searches fail, and the method restarts without
// curvature information for a function that is badly scaled. None of this may lose the best point.
TEST(Lbfgs, KeepsTheBestPointDespiteRounding) {
  constexpr std::size_t n = 12, rows = 60;
  constexpr double kScale = 1e8;
  for (int seed = 1; seed <= 50; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> uniform(-1, 1);
    std::vector<double> regressors(rows * n), response(rows);
    for (double& each : regressors) each = uniform(random);
    for (double& each : response) each = uniform(random);
    double least = std::numeric_limits<double>::infinity();
    Problem problem(
        [&](const std::vector<double>& x, std::vector<double>& g) {
          double f = 0;
          g.assign(n, 0);
          for (std::size_t row = 0; row < rows; ++row) {
            const double* values = &regressors[row * n];
            // Starting the sum at the negative response gives the prediction minus the response.
            const double error = std::inner_product(x.begin(), x.end(), values, -response[row]);
            f += kScale * Square(error) / 2;
            for (std::size_t i = 0; i < n; ++i) g[i] += kScale * error * values[i];
          }
          // This remembers the lowest value of any evaluation, including rejected trials, as the
          // standard for the final value.
          least = std::min(least, f);
          return f;
        },
        std::vector<double>(n, 1));
    // Without a tolerance for the value, the search goes on to where rounding matters. It may end
    // in several ways, so the status isn't checked.
    problem.state.factr = 0;
    problem.state.maxIter = 300;
    EXPECT_EQ(problem.Run(), 0);
    EXPECT_LE(problem.f, least * (1 + 1e-14));
    EXPECT_LT(problem.state.projGradNorm, 1e-5 * kScale);
  }
}

TEST(Lbfgs, ShortensStepsThatLeaveTheDomain) {
  // x - 3 log x, which is infinite at 0 and missing below.
  for (const double outside : {kMissing, std::numeric_limits<double>::infinity()}) {
    for (const bool isBounded : {false, true}) {
      int left = 0;
      Problem problem(
          [&](const std::vector<double>& x, std::vector<double>& g) {
            double f = 0;
            for (std::size_t i = 0; i < x.size(); ++i) {
              f += x[i] <= 0 ? outside : x[i] - 3 * std::log(x[i]);
              // The slope is 0 at x = 3. At the start of 1e-5 it is about -300000, so early steps
              // can be far too long.
              g[i] = 1 - 3 / x[i];
            }
            left += !std::isfinite(f);
            return f;
          },
          {1e-5, 300});
      if (isBounded) problem.Bound(1, -100, 1000);
      EXPECT_EQ(problem.Run(), 0);
      EXPECT_TRUE(HasConverged(problem)) << problem.state.status;
      // This makes sure that the search did leave the domain, as otherwise the test would show
      // nothing.
      EXPECT_GT(left, 0);
      for (const double x : problem.x) EXPECT_NEAR(x, 3, 1e-6);
    }
  }
}

TEST(Lbfgs, FailsWithoutAnInitialValue) {
  for (const double outside : {kMissing, std::numeric_limits<double>::infinity()}) {
    Problem problem(
        [=](const std::vector<double>& x, std::vector<double>& g) {
          g[0] = x[0] - 4;
          return x[0] < 6 ? Square(g[0]) / 2 : outside;
        },
        {6});
    EXPECT_EQ(problem.Run(), 0);
    // The start of 6 is itself outside the domain. This is reported in the status, while Run still
    // returns 0, and x stays where it was.
    EXPECT_EQ(problem.state.status, kLbfgsSearchFailed);
    EXPECT_EQ(problem.x[0], 6);
  }
}

TEST(Lbfgs, StopsWhenTheFunctionFails) {
  for (const int failAt : {1, 2, 7, 12}) {
    Problem problem(Rosenbrock, {-1.2, 1, 3});
    problem.failAt = failAt;
    problem.state.maxEvals = 12;  // a failure isn't reported as a limit
    EXPECT_EQ(problem.Run(), 1);
    EXPECT_EQ(problem.calls, failAt);
    // If the first evaluation fails, the status still says that nothing has begun. Later failures
    // happen during a line search.
    EXPECT_EQ(problem.state.status, failAt == 1 ? kLbfgsStart : kLbfgsTrying);

    // Continuing starts at the last point with a valid function value.
    problem.state.maxEvals = 1;
    EXPECT_EQ(problem.Run(), 0);
    std::vector<double> g(3);
    // The value and gradient in the state must belong to x, not to the trial that failed.
    EXPECT_EQ(problem.f, Rosenbrock(problem.x, g));
    EXPECT_EQ(problem.g, g);
    // 0 means no limit. The counter has passed failAt, so the function doesn't fail again.
    problem.state.maxEvals = 0;
    EXPECT_EQ(problem.Run(), 0);
    EXPECT_TRUE(HasConverged(problem)) << problem.state.status;
  }
}

TEST(Lbfgs, ContinuesAfterALimit) {
  Problem problem(Rosenbrock, {-1.2, 1, 3});
  problem.state.maxIter = 4;
  EXPECT_EQ(problem.Run(), 0);
  EXPECT_EQ(problem.state.status, kLbfgsIterationLimit);
  EXPECT_EQ(problem.state.iter, 4);
  EXPECT_EQ(problem.reports.size(), 5);
  EXPECT_EQ(problem.Run(), 0);
  // A run whose limit is already reached does no further iteration.
  EXPECT_EQ(problem.state.iter, 4);

  problem.state.maxIter = 0;
  problem.state.maxEvals = 9;
  const double before = problem.f;
  EXPECT_EQ(problem.Run(), 0);
  EXPECT_EQ(problem.state.status, kLbfgsEvaluationLimit);
  // The limit applies to the evaluations of all runs together, including those of the first one.
  EXPECT_EQ(problem.calls, 9);
  EXPECT_LE(problem.f, before);

  // This limit doesn't fit into 32 bits, and must not be cut to 0 or a negative number.
  problem.state.maxEvals = std::int64_t{1} << 40;
  EXPECT_EQ(problem.Run(), 0);
  EXPECT_TRUE(HasConverged(problem));
  EXPECT_LT(problem.f, 1e-12);

  problem.x = {2, 2, 2};
  // Resetting the status makes the next run begin anew at the changed x, instead of continuing
  // with the old value and gradient. The new x has the same size, so the state's pointer remains
  // valid.
  problem.state.status = kLbfgsStart;
  EXPECT_EQ(problem.Run(), 0);
  EXPECT_TRUE(HasConverged(problem));
}

TEST(Lbfgs, EndsWithoutTolerances) {
  for (const double start : {0.3, 1.7, 2.9, 4.1, 5.3}) {
    const auto function = [](const std::vector<double>& x, std::vector<double>& g) {
      return Rosenbrock(x, g) + 40;  // the constant hides the last improvements
    };
    Problem problem(function, {start, -start, 3, 0, start});
    problem.state.factr = problem.state.pgtol = 0;
    // The limit is only a guard: the search must notice by itself that no more progress is
    // possible.
    problem.state.maxEvals = 2000;
    EXPECT_EQ(problem.Run(), 0);
    EXPECT_NE(problem.state.status, kLbfgsEvaluationLimit);
    EXPECT_NEAR(problem.f, 40, 1e-11);
  }
}

TEST(Lbfgs, RunsTheStepsOfAnIterationSeparately) {
  // The quadratic function has weights 1, 2 and 3.
  Problem problem(Quadratic, {5, -1, 1});
  problem.Bound(1, -1, 0.5);
  // One evaluation is just enough for the value and gradient at the start, so the line search
  // called next has none left.
  problem.state.maxEvals = 1;
  EXPECT_EQ(problem.Run(), 0);
  EXPECT_EQ(zlbfgsl(&problem.state), 0);
  EXPECT_EQ(problem.state.status, kLbfgsEvaluationLimit);

  problem.state.maxEvals = 0;
  EXPECT_EQ(zlbfgsc(&problem.state), 0);
  // zlbfgsc leaves the target of the iteration in z. The gradient at the start is (4, -4, 0).
  // Going against it, the second variable reaches 0.5 after 0.375 of the gradient and stops, the
  // first reaches 1 after all of it, and the third doesn't move.
  const std::vector<double> z(problem.state.z, problem.state.z + 3);
  EXPECT_THAT(z, testing::ElementsAre(1, 0.5, 1));  // the second variable reaches its bound on the way
  const int before = problem.calls;
  EXPECT_EQ(zlbfgsl(&problem.state), 0);
  EXPECT_EQ(problem.state.status, kLbfgsMoved);
  EXPECT_GT(problem.calls, before);
  // The value at the start is 1 * 16 / 2 + 2 * 4 / 2 = 12.
  EXPECT_LT(problem.f, 12);

  problem.failAt = problem.calls + 1;
  EXPECT_EQ(zlbfgsl(&problem.state), 1);
  EXPECT_EQ(problem.state.status, kLbfgsTrying);
  // With the target at the current point, the direction is 0. The line search must return 1
  // without calling the function.
  std::copy(problem.x.begin(), problem.x.end(), problem.state.z);
  EXPECT_EQ(zlbfgsl(&problem.state), 1);
  EXPECT_EQ(problem.calls, problem.failAt);  // no step was possible

  problem.state.status = kLbfgsFirstStop;
  EXPECT_EQ(problem.Run(), 0);
  EXPECT_EQ(problem.state.status, kLbfgsFirstStop);
}

TEST(Lbfgs, RefusesBadInput) {
  const struct {
    std::function<void(Problem&)> spoil;
    int status;
  } cases[] = {{[](Problem& p) { p.state.n = 0; }, kLbfgsNoVariables},
               {[](Problem& p) { p.state.m = 0; }, kLbfgsBadMemorySize},
               {[](Problem& p) { p.state.factr = -1; }, kLbfgsBadTolerance},
               {[](Problem& p) { p.state.factr = kMissing; }, kLbfgsBadTolerance},
               {[](Problem& p) { p.kind[2] = 4; }, kLbfgsBadBoundKind},
               {[](Problem& p) { p.Bound(2, 2, 1); }, kLbfgsBoundsCross}};
  for (const auto& [spoil, status] : cases) {
    Problem problem(Quadratic, {0, 0, 0});
    spoil(problem);
    // Bad input is reported in the status. The result of Run remains 0, and the function is never
    // called.
    EXPECT_EQ(problem.Run(), 0);
    EXPECT_EQ(problem.state.status, status);
    EXPECT_EQ(problem.calls, 0);
    // Only errors in bounds concern a single variable, whose index counts from 0.
    if (status >= kLbfgsBoundsCross || status == kLbfgsBadBoundKind) {
      EXPECT_EQ(problem.state.badIndex, 2);
    }
  }
}

TEST(Lbfgs, StartsAtTheSolution) {
  Problem problem(Quadratic, {1, 1, 7});
  problem.Bound(2, -5, 1);
  EXPECT_EQ(problem.Run(), 0);
  EXPECT_EQ(problem.state.status, kLbfgsGradientConverged);
  // The start of 7 is moved to the bound of 1 before the first evaluation, which then finds a
  // gradient of 0. The variable at its bound is the active one.
  EXPECT_EQ(problem.calls, 1);
  EXPECT_EQ(problem.x[2], 1);
  ASSERT_EQ(problem.reports.size(), 1);
  EXPECT_EQ(problem.reports[0].activeCount, 1);
}

// Each variable is attracted to its own target, often outside its bounds, and their sum to 0. Many are equal,
// so they reach their bounds at the same time.
TEST(Lbfgs, IsIndependentOfTheDistributionOfVariables) {
  constexpr std::int64_t kChunk = 150, kChunks = 6;
  // Rank r owns the chunks from firstChunks[r] up to, but not including, firstChunks[r + 1]. Equal
  // neighbours make a rank without variables, which must still take part in each exchange.
  const auto run = [](const std::vector<std::int64_t>& firstChunks) {
    const std::size_t size = firstChunks.size() - 1;
    std::vector<std::vector<double>> sent(size), found(size);
    std::barrier meeting(static_cast<std::ptrdiff_t>(size));
    const auto search = [&](std::size_t rank) {
      Variables variables{{}, firstChunks[rank] * kChunk, [&](std::vector<double>& numbers) {
                            // Each rank hands in its numbers and gets those of all ranks, in rank
                            // order. The first meeting waits until everything is handed in, the
                            // second until everyone has copied it, so that no rank overwrites its
                            // part while another reads. All ranks must make the same sequence of
                            // exchanges, or the others wait forever.
                            sent[rank] = std::exchange(numbers, {});
                            meeting.arrive_and_wait();
                            for (const auto& its : sent)
                              numbers.insert(numbers.end(), its.begin(), its.end());
                            meeting.arrive_and_wait();
                          }};
      const std::int64_t count = (firstChunks[rank + 1] - firstChunks[rank]) * kChunk;
      for (std::int64_t i = 0; i < count; i += kChunk) variables.chunks.push_back({i, kChunk});
      const std::vector<double> ones(count, 1);
      const auto function = [&](const std::vector<double>& x, std::vector<double>& g) {
        const double sum = variables.Dot(x.data(), ones.data()) / 30;
        std::vector<double> errors(count);
        for (std::int64_t i = 0; i < count; ++i) {
          // The target depends on the index among all variables, not on the rank. It repeats after
          // 401, so variables 0, 401 and 802 are equal.
          const double kind = static_cast<double>((variables.first + i) % 401), scale = 1 + kind / 50;
          errors[i] = scale * (x[i] - 2 * std::sin(kind) - 1);
          g[i] = 2 * scale * errors[i] + 2 * sum / 30;
        }
        return variables.Dot(errors.data(), errors.data()) + sum * sum;
      };
      Problem problem(function, std::vector<double>(count));
      for (std::int64_t i = 0; i < count; ++i) {
        if ((variables.first + i) % 401 < 300) problem.Bound(i, -1, 1.5);
      }
      problem.state.distributed = &variables;
      EXPECT_EQ(problem.Run(), 0);
      EXPECT_LT(problem.state.projGradNorm, 1e-3);
      // This also holds for ranks without variables, so the count covers all ranks.
      EXPECT_GT(problem.reports.back().activeCount, 100);
      found[rank] = problem.x;
    };
    std::vector<std::jthread> threads;
    for (std::size_t rank = 0; rank < size; ++rank) threads.emplace_back(search, rank);
    // Destroying the threads joins them, so the results are complete before they are read.
    threads.clear();
    for (std::size_t rank = 1; rank < size; ++rank)
      found[0].insert(found[0].end(), found[rank].begin(), found[rank].end());
    return found[0];
  };
  const std::vector<double> alone = run({0, kChunks});
  // The results must be equal to the last bit. Chunks have the same size and order in every
  // distribution, which allows sums to be rounded alike.
  EXPECT_EQ(run({0, 0, kChunks}), alone);
  // Four ranks own 1, 3, 0 and 2 chunks.
  EXPECT_EQ(run({0, 1, 4, 4, kChunks}), alone);
}

}  // namespace
}  // namespace zolt
