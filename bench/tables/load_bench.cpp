// How fast a CSV file becomes a table: text a second, by all threads of a client.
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

// Two texts and four numbers a row.
class SampleFile {
 public:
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
  ~SampleFile() { std::filesystem::remove(path); }

  const std::string path =
      std::filesystem::temp_directory_path() / ("load_bench_" + std::to_string(getpid()));
};

void Load(benchmark::State& state) {
  const OwnServer server;
  const SampleFile file;
  for (auto _ : state) {
    LoadCsv(server.address, file.path, "sample");
    state.PauseTiming();
    AskDrop(server.address, "sample");
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() *
                          static_cast<std::int64_t>(std::filesystem::file_size(file.path)));
}
BENCHMARK(Load)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
