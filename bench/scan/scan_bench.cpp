// Scans of 10 million rows of 61 bytes with six numbers, by number of threads. Memory bandwidth is the
// baseline: bytes_per_second of ReadMemory.
#include "scan/scan.h"

#include <benchmark/benchmark.h>

#include <array>
#include <cstring>

#include "numeric/statistics/summary_stats.h"

namespace zolt {
namespace {

// Runs accumulators of growing cost over one shared table, from a plain read of the bytes to
// statistics of six columns with a clause. Pass sets up the threads and the optional clause before
// timing, then gives ScanRows a new accumulator in each iteration. An accumulator takes batches of
// rows through Add and combines partial results through Merge, which must not depend on how the
// rows were divided.
constexpr std::size_t kRows = 10'000'000;
constexpr std::size_t kRowLength = 61;
constexpr std::size_t kBlockRows = 100'000;
constexpr std::size_t kColumns = 6;

constexpr ValueLocation Column(std::size_t i) {
  return {.isText = false, .offset = static_cast<std::int64_t>(13 + 8 * i)};
}

// Fills the table on the first call and returns it unchanged afterwards, which the row count tells
// apart. All benchmarks of the program share it, so they must not modify it.
const TableFile& File() {
  static const MemoryLimit noLimit{0, 0};
  static TableFile file(kRowLength, noLimit);
  if (file.LocalRows() > 0) return file;
  std::uint64_t state = 1;
  // Adds 100 blocks of 100,000 rows. The number of rows has to be a multiple of the block size for
  // the total to be exact.
  for (std::size_t row = 0; row < kRows; row += kBlockRows) {
    RowMemory rows(kBlockRows * kRowLength);
    std::memset(rows.data(), ' ', rows.size());
    for (std::size_t i = 0; i < kBlockRows; ++i) {
      for (std::size_t column = 0; column < kColumns; ++column) {
        state = state * 6364136223846793005 + 1442695040888963407;
        // The upper 24 bits become a fraction in [0, 1), scaled to 5 for the first column and to
        // 1000 for the others. A clause such as v1 > 2 therefore keeps about 60 percent of the
        // rows.
        const double value = static_cast<double>(state >> 40) / (1 << 24) * (column == 0 ? 5 : 1000);
        std::memcpy(rows.data() + i * kRowLength + Column(column).offset, &value, sizeof value);
      }
    }
    if (file.AddBlockToFile(std::move(rows), kBlockRows * kRowLength).Failed()) std::abort();
  }
  return file;
}

// Reads all bytes of the rows, as a baseline.
struct Bytes {
  std::uint64_t sum = 0;
  void Add(const SelectedRows& rows) {
    // Eight separate sums let the compiler add 64 bytes with vector instructions, so that memory
    // and not arithmetic limits the speed.
    std::array<std::uint64_t, 8> lanes{}, word;
    const std::size_t bytes = rows.count * rows.rowLength;
    for (std::size_t at = 0; at + sizeof word <= bytes; at += sizeof word) {
      std::memcpy(&word, rows.first + at, sizeof word);
      for (std::size_t lane = 0; lane < lanes.size(); ++lane) lanes[lane] += word[lane];
    }
    for (const std::uint64_t lane : lanes) sum += lane;
  }
  void Merge(const Bytes& other) { sum += other.sum; }
};

// Sums one column.
struct OneColumn {
  double sum = 0;
  void Add(const SelectedRows& rows) {
    // Gather copies one column of the batch into a contiguous array, sized for the largest batch.
    double values[SelectedRows::kMost];
    rows.Gather(Column(3), values);
    for (std::size_t i = 0; i < rows.Size(); ++i) sum += values[i];
  }
  void Merge(const OneColumn& other) { sum += other.sum; }
};

// Computes summary statistics of all columns.
struct SixColumns {
  std::array<SummaryStats, kColumns> stats;
  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    for (std::size_t column = 0; column < kColumns; ++column) {
      rows.Gather(Column(column), values);
      stats[column].Add({values, rows.Size()});
    }
  }
  void Merge(const SixColumns& other) {
    // Column by column, since statistics of different columns must not mix.
    for (std::size_t column = 0; column < kColumns; ++column) stats[column].Merge(other.stats[column]);
  }
};

template <typename Accumulator>
void Pass(benchmark::State& state, TextView where = {}) {
  const auto host = CreateHostHandle();
  ThreadCache cache(*host);
  ThreadPool pool(cache, static_cast<std::size_t>(state.range(0)));
  RowSource source{&File()};
  std::shared_ptr<const WhereClause> clause;
  // Maps v1 to v6 to columns 0 to 5 by the last character: v4 is column 3, at byte 37.
  const auto resolve = [](TextView name) { return Column(name.back() - U'1'); };
  if (!where.empty()) {
    if (CompileWhere({{where, resolve}}, {.encoding = CreateTranscoder(kUtf8)}, clause).Failed())
      std::abort();
    // The source holds a plain pointer, so the shared pointer above has to stay alive through the
    // scans.
    source.where = clause.get();
  }
  for (auto _ : state) {
    Accumulator total;
    if (ScanRows(pool, source, total).Failed()) std::abort();
    benchmark::DoNotOptimize(total);
  }
  // Counts the bytes of all rows even when a clause selects fewer, which keeps the rates
  // comparable with ReadMemory.
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(kRows * kRowLength));
}

void ReadMemory(benchmark::State& state) { Pass<Bytes>(state); }
void SumColumn(benchmark::State& state) { Pass<OneColumn>(state); }
void Summarize(benchmark::State& state) { Pass<SixColumns>(state); }
void SummarizeWhere(benchmark::State& state) { Pass<SixColumns>(state, U"v1 > 2 and v4 < 500"); }

// Runs with 1, 2, 4 and 8 threads; real time is used because the work is spread over the pool.
#define BY_WORKERS RangeMultiplier(2)->Range(1, 8)->Unit(benchmark::kMillisecond)->UseRealTime()
BENCHMARK(ReadMemory)->BY_WORKERS;
BENCHMARK(SumColumn)->BY_WORKERS;
BENCHMARK(Summarize)->BY_WORKERS;
BENCHMARK(SummarizeWhere)->BY_WORKERS;

}  // namespace
}  // namespace zolt
