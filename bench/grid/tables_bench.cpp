// Tables of a grid, against those of one process with as many threads.
#include <benchmark/benchmark.h>

#include "bench/grid/server.h"
#include "client/derived.h"
#include "client/statistics.h"

namespace zolt {
namespace {

void UploadOfRows(benchmark::State& state) {
  for (auto _ : state) {
    WithServer([&](const ServerAddress& address) { Time(state, [&] { Upload(address, state.range()); }); });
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
      Time(state, [&] { AskPartition(address, rows); });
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
      const auto ask = [&] { AskSummary(address, {"rows"}); };
      ask();
      Time(state, ask, kTimes);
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
