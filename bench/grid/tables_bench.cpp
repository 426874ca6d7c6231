// Tables of a grid, against those of one process with as many threads.
#include <benchmark/benchmark.h>

#include "bench/grid/server.h"
#include "client/derived.h"
#include "client/statistics.h"

namespace zolt {
namespace {

void UploadOfRows(benchmark::State& state) {
  for (auto _ : state) {
    WithServer([&](const ServerAddress& address) {
      const auto start = std::chrono::steady_clock::now();
      Upload(address, state.range());
      state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    });
  }
  state.SetBytesProcessed(state.range() * 32);
}
BENCHMARK(UploadOfRows)->Arg(10'000'000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Rows find other workers: those of their key, or just others.
void PartitionOfRows(benchmark::State& state) {
  for (auto _ : state) {
    WithServer([&](const ServerAddress& address) {
      Upload(address, state.range());
      Selection rows{"rows"};
      if (state.range(1)) rows.by.columns = {U"key"};
      if (state.range(1)) AskAddColumn(address, "rows", U"key", U"key = mod(a, 100)");
      if (!state.range(1)) rows.where = U"a < b";
      const auto start = std::chrono::steady_clock::now();
      AskPartition(address, rows);
      state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    });
  }
  state.SetBytesProcessed(state.range() * 32);
}
BENCHMARK(PartitionOfRows)
    ->Args({10'000'000, 0})
    ->Args({10'000'000, 1})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void SummaryOfRows(benchmark::State& state) {
  constexpr int kTimes = 400;
  for (auto _ : state) {
    WithServer([&](const ServerAddress& address) {
      Upload(address, state.range());
      AskSummary(address, {"rows"});
      const auto start = std::chrono::steady_clock::now();
      for (int i = 0; i < kTimes; ++i) AskSummary(address, {"rows"});
      const auto time = std::chrono::steady_clock::now() - start;
      state.SetIterationTime(std::chrono::duration<double>(time).count() / kTimes);
    });
  }
}
BENCHMARK(SummaryOfRows)
    ->Arg(1000)
    ->Arg(10'000'000)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
