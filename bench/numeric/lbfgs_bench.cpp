// Overhead of the L-BFGS minimizer, excluding the objective function.
#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

#include "numeric/optimize/lbfgs.h"

namespace {

// Arguments: number of variables, and 1 for bounds that are active for a third of them.
void Minimize(benchmark::State& state) {
  struct Problem {
    std::vector<double> x, g;
    double f;
  };
  const std::int64_t n = state.range(0);
  const std::vector<std::int32_t> kind(n, state.range(1) == 0 ? 0 : 3);
  const std::vector<double> lower(n, -3), upper(n, 1);
  std::int64_t iterations = 0;
  for (auto _ : state) {
    // Each run starts again from -1, as the minimizer moves x in place. The run keeps pointers
    // into these vectors, so they must not be resized before it ends.
    Problem problem{std::vector<double>(n, -1), std::vector<double>(n), 0};
    zolt::LbfgsState run;
    run.n = n;
    run.x = problem.x.data();
    run.g = problem.g.data();
    run.f = &problem.f;
    run.kind = kind.data();
    run.lower = lower.data();
    run.upper = upper.data();
    run.m = 10;
    run.maxIter = 30;
    run.user = &problem;
    run.evaluate = [](void* user) {
      auto& [x, g, f] = *static_cast<Problem*>(user);
      f = 0;
      for (std::size_t i = 0; i < x.size(); ++i) {
        // A weighted square around 0, 1 or 2 by turns. The minimum at 2 lies above the upper bound
        // of 1, which affects every third variable. For example, i = 5 has weight 6 and starts 3
        // below its minimum, which adds 27 to f and gives a gradient of -18.
        const double weight = 1 + static_cast<double>(i % 64), off = x[i] - static_cast<double>(i % 3);
        f += weight * off * off / 2;
        g[i] = weight * off;
      }
      return 0;
    };
    qjplimzlbfgs(&run);
    iterations += run.iter;
    // These three are overwritten by each run, so the report shows the last one, per iteration of
    // the minimizer.
    state.counters["cauchy"] = run.timeCauchy / static_cast<double>(run.iter);
    state.counters["subspace"] = run.timeSubspace / static_cast<double>(run.iter);
    state.counters["search"] = run.timeLineSearch / static_cast<double>(run.iter);
  }
  state.counters["iterations"] =
      benchmark::Counter(static_cast<double>(iterations), benchmark::Counter::kIsRate);
}
BENCHMARK(Minimize)->ArgsProduct({{1'000, 1'000'000}, {0, 1}})->Unit(benchmark::kMillisecond);

}  // namespace
