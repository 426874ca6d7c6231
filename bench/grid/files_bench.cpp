// Tables on their way to the disk and back, beside what the disk and the compression can do at best.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <string>
#include <thread>

#include "bench/grid/server.h"
#include "client/files.h"
#include "host/api/compression.h"
#include "host/api/folder.h"

namespace zolt {
namespace {

constexpr std::int64_t kRows = 10'000'000, kBytes = kRows * 32;
constexpr std::size_t kPiece = std::size_t{1} << 20;

// The same in all processes, until the first of them ends.
const std::string& SharedFolder() {
  static const struct Made {
    Made() { std::filesystem::create_directories(path); }
    ~Made() { std::filesystem::remove_all(path); }
    const std::string path = std::filesystem::temp_directory_path() / "files_bench";
  } made;
  return made.path;
}

// What a table of these rows looks like in memory.
std::vector<double> Piece() {
  std::mt19937_64 random;
  std::vector<double> piece(kPiece / sizeof(double));
  for (double& value : piece) value = static_cast<double>(random() >> 40);
  return piece;
}

void Pieces(const std::function<void(std::int64_t place)>& take) {
  std::atomic<std::int64_t> next = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      for (std::int64_t place; (place = next++ * std::int64_t{kPiece}) < kBytes;) take(place);
    });
  }
}

void Disk(benchmark::State& state, bool isWritten) {
  if (ownGrid->World().Rank() + 1 < ownGrid->World().Size()) return state.SkipWithError("another one does");
  const std::vector<double> piece = Piece();
  for (auto _ : state) {
    NewFile file;
    (void)Folder(SharedFolder()).Create("disk", Folder::Existing::Replace, 0, file);
    const auto write = [&] {
      Pieces([&](std::int64_t place) { (void)file.File().WriteAt(place, std::as_bytes(std::span(piece))); });
      (void)file.File().Flush();
    };
    if (isWritten) {
      Time(state, write);
    } else {
      write();
      Time(state, [&] {
        const RowMemory target(kBytes + kPiece);
        Pieces([&](std::int64_t place) { (void)file.File().ReadAt(place, {target.data() + place, kPiece}); });
      });
    }
  }
  state.SetBytesProcessed(kBytes);
}
BENCHMARK_CAPTURE(Disk, Writes, true)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Disk, Reads, false)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

void Compression(benchmark::State& state) {
  if (ownGrid->World().Rank() + 1 < ownGrid->World().Size()) return state.SkipWithError("another one does");
  const std::vector<double> piece = Piece();
  for (auto _ : state) {
    Time(state, [&] {
      Pieces([&](std::int64_t) {
        std::vector<std::byte> stream(CompressBound(kPiece));
        benchmark::DoNotOptimize(Compress(std::as_bytes(std::span(piece)), stream));
      });
    });
  }
  state.SetBytesProcessed(kBytes);
}
BENCHMARK(Compression)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

void Table(benchmark::State& state, bool isSaved, bool compress) {
  (void)Exported_QJHandle->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(SharedFolder()));
  for (auto _ : state) {
    WithServer([&](const ServerAddress& address) {
      Upload(address, kRows);
      const auto save = [&] {
        (void)AskSave(address, {"rows"}, {.path = "table", .replace = true, .compress = compress});
      };
      if (isSaved) return Time(state, save);
      save();
      Time(state, [&] { (void)AskLoad(address, "table.ulbhdat"); });
    });
  }
  state.SetBytesProcessed(kBytes);
}
BENCHMARK_CAPTURE(Table, Saved, true, false)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Table, Loaded, false, false)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Table, SavedCompressed, true, true)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Table, LoadedCompressed, false, true)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
