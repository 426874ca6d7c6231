// Tables of a grid, compared with those of one process with the same number of threads.
#include <benchmark/benchmark.h>

#include "bench/grid/server.h"
#include "bench/memory_peak.h"
#include "client/administration.h"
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

// Redistributes rows by a key with the given number of values, or evenly. `memory` is the peak memory,
// including the new table, as a multiple of its size.
void PartitionOfRows(benchmark::State& state) {
  for (auto _ : state) {
    WithServer([&](const ServerAddress& address) {
      Upload(address, state.range());
      Selection rows{"rows"};
      if (const std::int64_t keys = state.range(1)) {
        AskAddColumn(address, "rows", U"key", U"key = mod(a, " + FromAscii(std::to_string(keys)) + U")");
        rows.by.columns = {U"key"};
        if (state.range(2)) rows.by.order = {{U"b"}};
      } else {
        rows.where = U"a < b";
      }
      const MemoryPeak memory(ownProcesses);
      // Repeated, since a virtual machine may be slow to provide memory that it has never used.
      const std::string first = AskPartition(address, rows);
      const QJPLIM_TABLEINFO made = AskTable(address, first).info;
      AskDrop(address, first);
      Time(
          state, [&] { AskDrop(address, AskPartition(address, rows)); }, 5);
      state.counters["memory"] = memory.Growth() / static_cast<double>(made.rows * made.columns * 8);
    });
  }
  state.SetBytesProcessed(state.range() * 32);
}
BENCHMARK(PartitionOfRows)
    ->ArgNames({"rows", "keys", "ordered"})
    ->Args({10'000'000, 0, 0})
    ->Args({10'000'000, 100, 0})
    ->Args({10'000'000, 100, 1})
    ->Args({10'000'000, 200, 0})
    ->Args({10'000'000, 100'000, 0})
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
