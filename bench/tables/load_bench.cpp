// How fast a CSV file becomes a table: text a second, by all threads of a client. One text of 100 kB among
// short ones makes all rows as long.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "bench/own_server.h"
#include "client/load.h"
#include "client/tables.h"

namespace zolt {
namespace {

constexpr std::int64_t kRows = 2'000'000;

struct MadeFile {
  MadeFile() = default;
  ~MadeFile() { std::filesystem::remove(path); }
  MadeFile(const MadeFile&) = delete;

  const std::string path =
      std::filesystem::temp_directory_path() / ("load_bench_" + std::to_string(getpid()));
};

// Two texts and four numbers a row.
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

struct FileWithLongText : MadeFile {
  FileWithLongText() {
    constexpr int kShortOnes = 10'000;
    std::ofstream file(path);
    file << "number,text\n0," << std::string(100'000, 'x') << '\n';
    for (int row = 1; row < kShortOnes; ++row) file << row << ",short\n";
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

}  // namespace
}  // namespace zolt
