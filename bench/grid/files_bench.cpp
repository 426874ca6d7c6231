// Tables on their way to the disk and back. Beside each time stands what the machine needs for that at best,
// measured in turn with it, since disks are fast and slow by the minute:
//   disk_ms        as many bytes written and flushed, or read into new memory
//   libdeflate_ms  the same rows compressed or uncompressed on all processors, going nowhere
#include <benchmark/benchmark.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "bench/grid/server.h"
#include "client/files.h"
#include "host/api/compression.h"
#include "host/api/folder.h"
#include "tables/memory.h"

namespace zolt {
namespace {

constexpr std::int64_t kRows = 10'000'000, kBytes = kRows * 32;
constexpr std::size_t kPiece = std::size_t{1} << 20;
constexpr int kRounds = 9;

int Processors() { return static_cast<int>(std::thread::hardware_concurrency()); }

// The same in all processes.
class SharedFolder {
 public:
  SharedFolder() {
    std::filesystem::create_directories(path);
    (void)Exported_QJHandle->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(path));
  }
  ~SharedFolder() {
    ownGrid->World().Barrier();
    std::error_code goneAlready;
    std::filesystem::remove_all(path, goneAlready);
  }
  const std::string path = std::filesystem::temp_directory_path() / "files_bench";
};

double Milliseconds(const std::function<void()>& step) {
  const auto start = std::chrono::steady_clock::now();
  step();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

double Median(std::vector<double> times) {
  std::ranges::sort(times);
  return times[times.size() / 2];
}

// Calls `work` for each piece of so many bytes, on all processors.
void ForPieces(std::int64_t bytes, const std::function<void(std::int64_t place)>& work) {
  std::atomic<std::int64_t> next = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < Processors(); ++i) {
    threads.emplace_back([&] {
      for (std::int64_t place; (place = next++ * std::int64_t{kPiece}) < bytes;) work(place);
    });
  }
}

class Ceilings {
 public:
  explicit Ceilings(const std::string& folder) : place(folder) {
    for (Buffer& buffer : buffers) buffer.resize(CompressBound(kPiece));
    rows.resize(kPiece / sizeof(double));
    std::mt19937_64 random;
    for (double& value : rows) value = static_cast<double>(random() >> 40);
    stream.resize(CompressBound(kPiece));
    stream.resize(Compress(std::as_bytes(std::span(rows)), stream));
  }

  void Write(std::int64_t bytes) {
    NewFile file;
    (void)place.Create("disk", Folder::Existing::Replace, 0, file);
    ForPieces(bytes, [&](std::int64_t at) {
      (void)file.File().WriteAt(at, std::as_bytes(std::span(rows)));
      file.File().BeginFlush(at, kPiece);
    });
    (void)file.File().Flush();
    (void)file.Keep();
  }
  void Read(std::int64_t bytes) {
    const Descriptor file = place.Open("disk");
    const RowMemory target(static_cast<std::size_t>(bytes) + kPiece);
    ForPieces(bytes, [&](std::int64_t at) { (void)file.ReadAt(at, {target.data() + at, kPiece}); });
  }
  void Deflate() {
    ForPieces(kBytes, [&](std::int64_t) { (void)Compress(std::as_bytes(std::span(rows)), Own()); });
  }
  void Inflate() {
    ForPieces(kBytes, [&](std::int64_t) { (void)Uncompress(stream, std::span(Own()).first(kPiece)); });
  }

 private:
  using Buffer = std::vector<std::byte>;
  Buffer& Own() {
    thread_local const std::size_t mine = next++;
    return buffers[mine % buffers.size()];
  }

  const Folder place;
  std::vector<double> rows;  // a piece of what Upload sends
  Buffer stream;             // the same, compressed
  std::atomic<std::size_t> next = 0;
  std::vector<Buffer> buffers{static_cast<std::size_t>(Processors())};
};

void TableFile(benchmark::State& state, bool isSaved) {
  const bool compress = state.range() != 0;
  const SharedFolder folder;
  for (auto _ : state) {
    const auto measure = [&](const ServerAddress& address) {
      Upload(address, kRows);
      Ceilings ceilings(folder.path);
      const auto save = [&] {
        (void)AskSave(address, {"rows"}, {.path = "table", .replace = true, .compress = compress});
      };
      save();
      const auto size = static_cast<std::int64_t>(std::filesystem::file_size(folder.path + "/table.ulbhdat"));
      std::vector<double> own, disk, libdeflate;
      ceilings.Write(size);
      for (int round = 0; round < kRounds; ++round) {
        disk.push_back(Milliseconds([&] { isSaved ? ceilings.Write(size) : ceilings.Read(size); }));
        if (compress) {
          libdeflate.push_back(Milliseconds([&] { isSaved ? ceilings.Deflate() : ceilings.Inflate(); }));
        }
        if (isSaved) {
          own.push_back(Milliseconds(save));
        } else {
          std::string loaded;
          own.push_back(Milliseconds([&] { loaded = AskLoad(address, "table.ulbhdat"); }));
          AskDrop(address, loaded);
        }
      }
      state.SetIterationTime(Median(own) / 1000);
      state.counters["disk_ms"] = Median(disk);
      if (compress) state.counters["libdeflate_ms"] = Median(libdeflate);
      state.counters["MB"] = static_cast<double>(size) / 1e6;
    };
    WithServer(measure, Processors());
  }
}
BENCHMARK_CAPTURE(TableFile, Saved, true)
    ->ArgName("compressed")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TableFile, Loaded, false)
    ->ArgName("compressed")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
