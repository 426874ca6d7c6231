// Large systems and long searches take minutes, so they must end when the client disconnects.
#include "host/api/interruption.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "numeric/linear/selection.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/sweep.h"
#include "numeric/networks/recurrent_network.h"
#include "numeric/optimize/constrained.h"
#include "numeric/splines/penalized_spline.h"
#include "numeric/trees/splits.h"

namespace zolt {
namespace {

// Every step below builds its input inside its lambda, so a second run gets the same data as the
// first, whatever the first did to its buffers.
constexpr std::int32_t kColumns = 200;

// Cross products of orthogonal columns and a response unrelated to them.
std::vector<double> Products(std::size_t size) {
  // The place of the first element of row `size` is also the number of elements in the rows before
  // it, hence the length of the packed triangle.
  std::vector<double> packed(PackedPlace(size, 0));
  for (std::size_t i = 0; i < size; ++i) packed[PackedPlace(i, i)] = 1;
  return packed;
}

TEST(LargeSystems, CanBeInterrupted) {
  const std::function<void()> steps[] = {
      [] {
        auto matrix = Products(kColumns);
        (void)FactorDefinite(matrix, kColumns);
      },
      [] {
        auto factor = Products(kColumns);
        std::vector<double> work(kColumns);
        (void)zinvlo(factor.data(), kColumns, work.data(), 0);
      },
      [] {
        std::vector<double> matrix(kColumns * kColumns), right(kColumns), work(4 * kColumns);
        // A stride of kColumns + 1 walks down the diagonal: i = 2 gives 402, which is row 2,
        // column 2.
        for (std::size_t i = 0; i < kColumns; ++i) matrix[i * (kColumns + 1)] = 1;
        (void)zrecsol(matrix.data(), right.data(), kColumns, 1, work.data(), 0);
      },
      [] {
        // The extra row and column hold the response.
        const LeastSquaresProblem problem{.columns = kColumns, .products = Products(kColumns + 1)};
        std::vector<SelectableEffect> effects;
        for (std::int32_t i = 0; i < kColumns; ++i) effects.push_back({{i, 1}});
        (void)SelectEffects(problem, effects, 10 * kColumns, 0.05);
      },
      [] {
        auto matrix = Products(kColumns);
        SweepObject({.n = kColumns, .matrix = matrix.data()}).Sweep(0, kColumns);
      },
      [] {
        const LinearConstraints none;
        const std::vector<double> g(kColumns, 1), x(kColumns);
        (void)MinimizeQuadratic(g, Products(kColumns), none, x);
      },
      [] {
        const SplineBasis basis{0, 1, 10, 2};
        SplineSums sums(basis, std::vector<double>(12));
        const double x[] = {0, 0.3, 0.5, 1}, y[] = {1, 3, 2, 5};
        sums.Add(x, y, 4);
        (void)FindCurve(sums, {});
      },
      [] {
        std::vector<double> rows(kColumns * kColumns);
        // The remainders are repeatable values from 0 to 96 without a trend, so the search has
        // many different splits to compare.
        for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = static_cast<double>(i * i % 97);
        (void)FindClassSplit({.rows = {kColumns, rows}}, {});
      },
      [] {
        std::vector<double> rows(3 * 12);
        for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = static_cast<double>(i * i % 97 + 1);
        (void)FindMeanSplit({.rows = {3, rows}, .isOrdered = true}, {.mostBranches = 12});
      },
      [] {  // y = 1 - y oscillates forever
        // Node 1 feeds itself, so its value never settles: a start of 0 gives 1, 0, 1, 0. The
        // limit on sweeps is what ends the run without an interruption.
        const Network network{.nodes = {{}, {NodeKind::Output, 1, Activation::Identity, Combination::Linear}},
                              .inputs = 1,
                              .outputs = 1,
                              .connections = {{1, 1}},
                              .hasLoops = true,
                              .mostSweeps = 200'000};
        const double x = 0;
        RecurrentNetwork(network).Run(network, {{-1}, {0, 1}}, {&x, 1, 1});
      },
  };
  for (const auto& step : steps) {
    // The plain run shows that the input is valid, so an exception in the second run comes from
    // the interruption.
    EXPECT_NO_THROW(step());
    int asked = 0;
    // The steps take no argument, so the interruption works just by being alive during the call.
    // It reports the timeout at the third question only, so a step that asks fewer than three
    // times fails the test.
    const Interruption interruption([&](std::size_t) { return ++asked == 3 ? ZOLT_E_TIMEOUT : Status(); });
    EXPECT_THROW(step(), Interrupted) << "step " << &step - steps;
  }
}

}  // namespace
}  // namespace zolt
