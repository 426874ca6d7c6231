// Throughput of loading a CSV file with all threads of a client. One text of 100 kB among short ones makes
// all rows as long.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "bench/memory_peak.h"
#include "bench/own_server.h"
#include "client/groups.h"
#include "client/load.h"
#include "client/tables.h"

namespace zolt {
namespace {

constexpr std::int64_t kRows = 2'000'000;

// Temporary file, which is removed with this object.
struct MadeFile {
  MadeFile() = default;
  ~MadeFile() { std::filesystem::remove(path); }
  MadeFile(const MadeFile&) = delete;

  const std::string path =
      std::filesystem::temp_directory_path() / ("load_bench_" + std::to_string(getpid()));
};

// Rows of two texts and four numbers.
struct SampleFile : MadeFile {
  SampleFile() {
    std::ofstream file(path);
    file << "region,product,units,price,discount,total\n";
    std::uint64_t state = 1;
    const auto next = [&](std::uint64_t limit) {
      state = state * 6364136223846793005 + 1442695040888963407;
      return (state >> 33) % limit;
    };
    for (std::int64_t row = 0; row < kRows; ++row) {
      file << "region" << next(100) << ",product" << next(10'000) << ',' << next(50) << ',' << next(1000)
           << '.' << next(90) + 10 << ',' << "0." << next(30) << ',' << next(100'000) << ".5\n";
    }
  }
};

// Rows with short texts, except for a long one in the first row.
struct FileWithLongText : MadeFile {
  explicit FileWithLongText(std::int64_t rows = 10'000, std::size_t length = 100'000) {
    std::ofstream file(path);
    file << "number,text\n0," << std::string(length, 'x') << '\n';
    for (std::int64_t row = 1; row < rows; ++row) file << row << ",short" << row << '\n';
  }
};

void Load(benchmark::State& state, const std::string& path) {
  const OwnServer server;
  for (auto _ : state) {
    LoadCsv(server.address, path, "sample");
    state.PauseTiming();
    AskDrop(server.address, "sample");
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(std::filesystem::file_size(path)));
}
void LoadSample(benchmark::State& state) { Load(state, SampleFile().path); }
void LoadOneLongText(benchmark::State& state) { Load(state, FileWithLongText().path); }
BENCHMARK(LoadSample)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(LoadOneLongText)->Unit(benchmark::kMillisecond)->UseRealTime();

// The requests of the `summary` command for such texts.
void SummarizeLongTexts(benchmark::State& state) {
  const OwnServer server;
  const FileWithLongText file(state.range(0), static_cast<std::size_t>(state.range(1)));
  LoadCsv(server.address, file.path, "sample");
  const std::vector<Text> columns{U"text"};
  const MemoryPeak memory;
  for (auto _ : state) {
    benchmark::DoNotOptimize(AskDistinct(server.address, {"sample"}, columns));
    benchmark::DoNotOptimize(
        AskTop(server.address, {"sample"}, {.columns = columns, .ranking = {.by = Ranking::Rows}}));
  }
  state.counters["peak"] = benchmark::Counter(memory.Growth(), {}, benchmark::Counter::kIs1024);
}
BENCHMARK(SummarizeLongTexts)
    ->ArgNames({"rows", "bytes"})
    ->Args({10'000, 100'000})
    ->Args({1, 1'000'000})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
