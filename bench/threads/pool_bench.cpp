// Cost of starting a parallel task, by number of threads.
#include "threads/pool.h"

#include <benchmark/benchmark.h>

namespace zolt {
namespace {

void EmptyPass(benchmark::State& state) {
  const auto host = CreateHostHandle();
  ThreadCache cache(*host);
  ThreadPool pool(cache, static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) (void)pool.Run([](PoolThread&) { return Status(); });
}
BENCHMARK(EmptyPass)->RangeMultiplier(2)->Range(1, 8)->UseRealTime();

// A request that reuses the threads of earlier ones.
void FirstPass(benchmark::State& state) {
  const auto host = CreateHostHandle();
  ThreadCache cache(*host);
  for (auto _ : state) {
    ThreadPool pool(cache, static_cast<std::size_t>(state.range(0)));
    (void)pool.Run([](PoolThread&) { return Status(); });
  }
}
BENCHMARK(FirstPass)->RangeMultiplier(2)->Range(1, 8)->UseRealTime();

}  // namespace
}  // namespace zolt
