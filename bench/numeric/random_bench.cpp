// Random number generators: buffers of uniform numbers by engine, with std::mt19937 as the baseline, then the
// distributions.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "numeric/random/engines.h"
#include "numeric/random/variates.h"

namespace zolt {
namespace {

// Measures how quickly a buffer of 16384 doubles can be refilled. Buffers seeds one MRStruct,
// points it at the buffer and then runs a fill function on it in the timed loop, so seeding and
// allocation stay out of the measurement. The engine benchmarks share the uniform fill and differ
// in the engine name, while the variates differ in the fill function.
constexpr std::size_t kBuffer = 1 << 14;

void Report(benchmark::State& state) {
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(kBuffer));
}

void StandardTwister(benchmark::State& state) {
  std::mt19937 twister(5);
  std::vector<double> values(kBuffer);
  for (auto _ : state) {
    // A 32-bit output times 2^-32 lies in [0, 1): 0x80000000 becomes 0.5.
    for (double& value : values) value = twister() * 0x1p-32;
    benchmark::DoNotOptimize(values.data());
    benchmark::ClobberMemory();
  }
  Report(state);
}
BENCHMARK(StandardTwister);

template <typename Fill>
void Buffers(benchmark::State& state, const char* engine, Fill fill) {
  MRStruct random{};
  random.methodName = engine;
  random.seedDouble = 5;
  zmrsrnd(&random);
  std::vector<double> values(kBuffer);
  random.fillBuffer = values.data();
  random.fillCount = kBuffer;
  for (auto _ : state) {
    fill(&random);
    benchmark::ClobberMemory();
  }
  Report(state);
}

#define ENGINE(name) BENCHMARK_CAPTURE(Buffers, name, #name, FillTheBufferUNIFORM)->Name("Uniform/" #name);
#include "numeric/random/engines.def"
#undef ENGINE

// The lambda stands at namespace scope and captures nothing, so arguments must be constants or
// names visible there, such as kProbabilities. __VA_OPT__ drops the comma when a variate has no
// arguments, as with CAUCHY.
#define VARIATE(name, ...)                                         \
  BENCHMARK_CAPTURE(Buffers, name, nullptr, [](MRStruct* random) { \
    FillTheBuffer##name(random __VA_OPT__(, ) __VA_ARGS__);        \
  })->Name("Variate/" #name)
const double kProbabilities[] = {0.1, 0.2, 0.3, 0.4};
VARIATE(BERNOULLI, 0.3);
VARIATE(BETA, 2, 3);
VARIATE(BINOMIAL, 100, 0.3);
VARIATE(CAUCHY);
VARIATE(CHISQUARE, 5);
VARIATE(ERLANG, 3);
VARIATE(EXPONENTIAL);
VARIATE(F, 4, 9);
VARIATE(GAMMA, 2.5);
VARIATE(GEOMETRIC, 0.1);
VARIATE(HYPERGEOMETRIC, 50, 20, 10);
VARIATE(LOGNORMAL);
VARIATE(NEGBINOMIAL, 0.3, 2.5);
VARIATE(NORMAL);
VARIATE(POISSON, 10);
VARIATE(TABLE, 4, kProbabilities);
VARIATE(T, 5);
VARIATE(TRIANGLE, 0.3);
VARIATE(UNIFORM);
VARIATE(WEIBULL, 2, 1);

}  // namespace
}  // namespace zolt
