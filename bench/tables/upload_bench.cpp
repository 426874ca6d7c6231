// Throughput of uploads: 10 million rows of 61 bytes from one client.
#include <benchmark/benchmark.h>

#include <fstream>
#include <numeric>

#include "bench/own_server.h"
#include "client/tables.h"
#include "request/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr std::int32_t kRecordLength = 61;
constexpr std::size_t kUploadedRows = 10'000'000;

std::uint64_t Sum(const std::byte* first, std::size_t bytes) {
  return std::accumulate(first, first + bytes, std::uint64_t{0}, [](std::uint64_t sum, std::byte byte) {
    return sum + std::to_integer<std::uint64_t>(byte);
  });
}

std::uint64_t Sum(const TableFile& file) {
  std::uint64_t sum = 0;
  for (const TableFile::Place& place : file.Blocks())
    sum += Sum(place.block->stored.data(), place.block->bytes);
  return sum;
}

double ResidentBytes() {
  std::ifstream file("/proc/self/statm");
  double all, resident;
  file >> all >> resident;
  return resident * 4096;
}

void Upload(benchmark::State& state) {
  OwnServer running;
  RowLayout layout;
  layout.AddNumVar(U"x");
  std::vector<std::byte> chunk(static_cast<std::size_t>(state.range(0)) * kRecordLength);
  for (std::size_t i = 0; i < chunk.size(); ++i) chunk[i] = static_cast<std::byte>(i * 7);
  constexpr double kBytes = double{kUploadedRows} * kRecordLength;

  for (auto _ : state) {
    const double before = ResidentBytes();
    TableUpload upload(running.address, "rows", *layout.Columns(), {.recordLength = kRecordLength});
    for (std::size_t sent = 0; sent < kUploadedRows; sent += static_cast<std::size_t>(state.range(0)))
      upload.Send(chunk);
    upload.Finish();
    state.PauseTiming();
    state.counters["memory/data"] = (ResidentBytes() - before) / kBytes;
    SharedTable table;
    (void)running.server.Instance().Data<LoadedTables>().list.Find("ROWS", table);
    if (Sum(*table->file) !=
        Sum(chunk.data(), chunk.size()) * (kUploadedRows / static_cast<std::size_t>(state.range(0)))) {
      state.SkipWithError("The rows have changed.");
    }
    table.reset();
    AskDrop(running.address, "rows");
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(kBytes));
}
BENCHMARK(Upload)->Arg(1000)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
