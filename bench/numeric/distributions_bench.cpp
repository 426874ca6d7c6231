// Distributions and special functions, in calls per second, with the parameters that are typical of p-values,
// split tests and models. Each benchmark covers the body and both tails.
#include <benchmark/benchmark.h>

#include <cmath>

#include "numeric/distributions/beta_distribution.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/distributions/gamma_function.h"
#include "numeric/distributions/normal.h"

namespace zolt {
namespace {

// Times distribution functions and quantiles over a fixed grid of arguments. Measure passes evenly
// spaced values between 0 and 1, which each benchmark stretches to the range of its function or
// uses directly as a probability. Parameters such as degrees of freedom come from the benchmark's
// arguments and stay constant during a run.
constexpr int kPoints = 256;

// Calls function(t) for t in [0, 1].
template <typename Function>
void Measure(benchmark::State& state, Function function) {
  for (auto _ : state) {
    // Midpoints run from 1/512 to 511/512 and so avoid 0 and 1, where quantiles can be infinite
    // and the gamma function has a pole.
    for (int i = 0; i < kPoints; ++i) benchmark::DoNotOptimize(function((i + 0.5) / kPoints));
  }
  state.SetItemsProcessed(state.iterations() * kPoints);
}

void Normal(benchmark::State& state) {
  Measure(state, [](double t) { return zprbnrm(12 * t - 6); });
}
void NormalQuantile(benchmark::State& state) { Measure(state, zprobit); }
void LogGamma(benchmark::State& state) {
  Measure(state, [](double t) { return zlgamma(30 * t); });
}
void Digamma(benchmark::State& state) {
  Measure(state, [](double t) {
    double value;
    zdigama(30 * t, &value);
    return value;
  });
}
BENCHMARK(Normal);
BENCHMARK(NormalQuantile);
BENCHMARK(LogGamma);
BENCHMARK(Digamma);

void ChiSquareTail(benchmark::State& state) {
  const auto df = static_cast<double>(state.range(0));
  // A chi-square variable has mean df and variance 2 df, so this runs from 2 standard deviations
  // below the mean to 6 above it: for df = 500, from about 437 to 690.
  Measure(state, [=](double t) { return zpgx2f(df + (8 * t - 2) * std::sqrt(2 * df), df); });
}
BENCHMARK(ChiSquareTail)->Arg(1)->Arg(2)->Arg(5)->Arg(30)->Arg(500)->Arg(100'000);

void FTail(benchmark::State& state) {
  const auto ndf = static_cast<double>(state.range(0)), ddf = static_cast<double>(state.range(1));
  Measure(state, [=](double t) { return zprbf(5 * t, ndf, ddf); });
}
BENCHMARK(FTail)->ArgsProduct({{1, 4, 200}, {10, 1000, 1'000'000}});

void StudentQuantile(benchmark::State& state) {
  const auto df = static_cast<double>(state.range(0));
  Measure(state, [=](double p) {
    double t;
    zqt(&t, p, df);
    return t;
  });
}
BENCHMARK(StudentQuantile)->Arg(3)->Arg(1000);

// Confidence limit of a node's error rate.
void ErrorRateLimit(benchmark::State& state) {
  const auto errors = static_cast<double>(state.range(0)), cases = static_cast<double>(state.range(1));
  Measure(state, [=](double t) {
    BetaDistRecord r{};
    // The exact upper limit of a binomial rate is a quantile of the beta distribution with these
    // parameters: 3 errors in 40 cases give a = 4 and b = 37. There must be fewer errors than
    // cases, or b would not be positive.
    r.flags = 8, r.a = errors + 1, r.b = cases - errors, r.upperProb = 0.5 * t;
    zlogbet(&r);
    return r.x;
  });
}
BENCHMARK(ErrorRateLimit)
    ->Args({0, 10})
    ->Args({3, 40})
    ->Args({50, 400})
    ->Args({20, 100'000})
    ->Args({100'000, 1'000'000});

void NoncentralChiSquare(benchmark::State& state) {
  const auto nc = static_cast<double>(state.range(0));
  Measure(state, [=](double t) {
    double lower, upper;
    // The first argument grows with nc to reach both sides of the center: for nc = 500, it runs
    // from about 3 to 1,497.
    zplbcnc(3 * t * nc, 4, nc, &lower, &upper);
    return upper;
  });
}
BENCHMARK(NoncentralChiSquare)->Arg(5)->Arg(500)->Arg(1'000'000);

}  // namespace
}  // namespace zolt
