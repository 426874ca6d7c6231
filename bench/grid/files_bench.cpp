// Saving and loading tables. Next to each time is the minimum that the machine needs for the same data. Both
// are measured alternately, since disk speed varies by the minute:
//   disk_ms        writes and flushes as many bytes, or reads them into new memory
//   libdeflate_ms  compresses or decompresses the same rows on all processors, without storing them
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

constexpr std::size_t kChunk = std::size_t{1} << 20;
constexpr std::int64_t kBytes = 305 * std::int64_t{kChunk}, kRows = kBytes / 32;  // ten million rows
constexpr int kRounds = 9;

int Processors() { return static_cast<int>(std::thread::hardware_concurrency()); }

// Has the same path in all processes.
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
  // Gives the system time to free replaced files.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  const auto start = std::chrono::steady_clock::now();
  step();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

double Median(std::vector<double> times) {
  std::ranges::sort(times);
  return times[times.size() / 2];
}

// Calls `work` for each chunk of the given size, on all processors.
void ForChunks(std::int64_t bytes, const std::function<void(std::int64_t place)>& work,
               std::size_t chunk = kChunk) {
  std::atomic<std::int64_t> next = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < Processors(); ++i) {
    threads.emplace_back([&] {
      for (std::int64_t place; (place = next++ * static_cast<std::int64_t>(chunk)) < bytes;) work(place);
    });
  }
}

// Baselines, measured with as much data as the table has, which exceeds all caches.
class Baselines {
 public:
  explicit Baselines(const std::string& folder) : place(folder) {
    std::mt19937_64 random;
    std::generate_n(rows.begin(), kChunk / sizeof(double),
                    [&] { return static_cast<double>(random() >> 40); });
    for (std::size_t i = kChunk / sizeof(double); i < rows.size(); ++i)
      rows[i] = rows[i % (kChunk / sizeof(double))];
    Buffer stream(CompressBound(kChunk));
    stream.resize(Compress(Rows(0), stream));
    streams.assign(kBytes / kChunk, stream);
  }

  void Write(std::int64_t bytes) {
    constexpr std::size_t kMany = 16 * kChunk;
    NewFile file;
    (void)place.Create("disk", Folder::Existing::Replace, 0, file);
    const auto write = [&](std::int64_t at) {
      (void)file.File().WriteAt(at, Rows(0, kMany));
      file.File().BeginFlush(at, kMany);
    };
    ForChunks(bytes, write, kMany);
    (void)file.File().Flush();
    (void)file.Commit();
  }
  void Read(std::int64_t bytes) {
    const Descriptor file = place.Open("disk");
    const RowMemory target(static_cast<std::size_t>(bytes) + kChunk);
    ForChunks(bytes, [&](std::int64_t at) { (void)file.ReadAt(at, {target.data() + at, kChunk}); });
  }
  void Deflate() {
    ForChunks(kBytes, [&](std::int64_t at) { (void)Compress(Rows(at), Own()); });
  }
  void Inflate() {
    ForChunks(kBytes, [&](std::int64_t at) {
      (void)Uncompress(streams[static_cast<std::size_t>(at) / kChunk], std::span(Own()).first(kChunk));
    });
  }

 private:
  using Buffer = std::vector<std::byte>;
  std::span<const std::byte> Rows(std::int64_t at, std::size_t bytes = kChunk) const {
    return std::as_bytes(std::span(rows)).subspan(static_cast<std::size_t>(at), bytes);
  }
  Buffer& Own() {
    thread_local const std::size_t mine = next++;
    return buffers[mine % buffers.size()];
  }

  const Folder place;
  std::vector<double> rows = std::vector<double>(kBytes / sizeof(double));  // same data as in Upload
  std::vector<Buffer> streams;                                              // by chunk
  std::atomic<std::size_t> next = 0;
  std::vector<Buffer> buffers{static_cast<std::size_t>(Processors()), Buffer(CompressBound(kChunk))};
};

void TableFile(benchmark::State& state, bool isSaved) {
  const bool compress = state.range() != 0;
  const SharedFolder folder;
  for (auto _ : state) {
    const auto measure = [&](const ServerAddress& address) {
      Upload(address, kRows);
      Baselines ceilings(folder.path);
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
    WithServer(measure, Processors());  // the default of servers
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
