// Throughput of external modules: 10 million rows of 6 numbers, of which a module adds up one or all, in the
// server, in the server without a call for each value, and in a separate process. A summary of the same
// columns is the baseline. The argument is the server's number of threads.
#include <benchmark/benchmark.h>

#include <array>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <memory>

#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/external.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Compares adding up columns in a module with the built-in summary. ServerOf keeps one loaded
// server for each number of threads, Summary and Module send it their requests, and Report turns
// iterations into rates. Sizes gives all of them the same grid of arguments, in the order that
// range(0) for threads and range(1) for columns rely on.
constexpr std::uint64_t kRows = 10'000'000;
constexpr TextView kNames[] = {U"a", U"b", U"c", U"d", U"e", U"f"};

const ServerAddress& ServerOf(int threads) {
  static std::map<int, std::unique_ptr<OwnServer>> servers;
  // A new entry is null until the server is created below. Servers stay until the program ends, so
  // those with 1 and 4 threads each hold a table of their own.
  std::unique_ptr<OwnServer>& server = servers[threads];
  if (server) return server->address;
  const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  // The folder of modules is a sibling of the one with this program. The last argument keeps a
  // value that is already set. This has to happen before the server is created, so that it starts
  // with the variable in place.
  setenv("ZOLT_MODULES", (programs.parent_path() / "modules").c_str(), false);
  server = std::make_unique<OwnServer>(ServerOptions{.threads = threads, .memoryPercent = 100});
  RowLayout layout;
  for (const TextView name : kNames) layout.AddNumVar(name);
  TableUpload upload(server->address, "T", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  constexpr std::uint64_t kTogether = 100'000;
  // kRows must be a multiple of kTogether; here, 100 blocks of 4.8 MB are sent.
  for (std::uint64_t begin = 0; begin < kRows; begin += kTogether) {
    std::vector<double> values;
    for (std::uint64_t row = begin; row < begin + kTogether; ++row) {
      for (std::uint64_t column = 0; column < std::size(kNames); ++column)
        values.push_back(Fraction(row, column));
    }
    upload.Send(std::as_bytes(std::span(values)));
  }
  upload.Finish();
  return server->address;
}

// Takes the first `count` names, so `count` must not exceed 6: 1 gives just a.
std::vector<Text> Columns(std::int64_t count) { return {kNames, kNames + count}; }

void Report(benchmark::State& state) {
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(kRows));
  // Counts only the requested columns, at 8 bytes a value: 80 MB per iteration for one column and
  // 480 MB for six.
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(kRows) * state.range(1) * 8);
}

void Summary(benchmark::State& state) {
  const ServerAddress& server = ServerOf(static_cast<int>(state.range(0)));
  const std::vector<Text> columns = Columns(state.range(1));
  for (auto _ : state) benchmark::DoNotOptimize(AskSummary(server, {"T"}, columns));
  Report(state);
}

template <bool isSeparate, bool isInPlace = false>
void Module(benchmark::State& state) {
  const ServerAddress& server = ServerOf(static_cast<int>(state.range(0)));
  ExternalRequest request{.module = U"tried.so",
                          .columns = Columns(state.range(1)),
                          .options = isInPlace ? U"sum in place" : U"sum",
                          .inSeparateProcess = isSeparate,
                          .idleTimeout = 60};
  for (auto _ : state) {
    const ExternalResult result = AskExternal(server, {"T"}, request);
    // Hands the process of the first reply to the following requests, so that only the first
    // iteration of a run has to start one.
    if (isSeparate) request.process = result.process;
    AskDrop(server, result.table);
  }
  Report(state);
}

void Sizes(benchmark::internal::Benchmark* bench) {
  bench->ArgNames({"threads", "columns"})
      ->ArgsProduct({{1, 4}, {1, 6}})
      ->MeasureProcessCPUTime()
      ->UseRealTime()
      ->Unit(benchmark::kMillisecond);
}
BENCHMARK(Summary)->Apply(Sizes);
BENCHMARK(Module<false>)->Name("ModuleInServer")->Apply(Sizes);
BENCHMARK(Module<false, true>)->Name("ModuleInServerInPlace")->Apply(Sizes);
BENCHMARK(Module<true>)->Name("ModuleBeside")->Apply(Sizes);

}  // namespace
}  // namespace zolt
