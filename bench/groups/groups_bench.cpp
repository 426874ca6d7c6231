// Cost of finding the groups of rows, numbering the levels of a column and merging the results of all
// threads. Rows have a text, a number and ten values.
#include <benchmark/benchmark.h>

#include <cstring>

#include "bench/memory_peak.h"
#include "groups/hash_aggregation.h"
#include "numeric/statistics/summary_stats.h"

namespace zolt {
namespace {

// Builds a file of pseudorandom rows in memory and measures how fast its groups are found.
// FindKeys reads the blocks on one thread and looks up only the keys, while MergeGroups runs a
// whole aggregation with statistics on a pool of threads and also reports memory. Both take their
// rows from MakeRows, which has to write them exactly as the locations below describe.
constexpr std::size_t kColumns = 10;
// 16 bytes for the text, then 8 for the number and 80 for the ten values: 104 bytes in total.
constexpr std::size_t kRowLength = 16 + 8 * (1 + kColumns);
// A multiple of the 100'000 rows that MakeRows writes at once, which gives 40 full blocks.
constexpr std::size_t kRows = 4'000'000;
// The text fills 12 of its 16 bytes; the other 4 are spaces and not part of the key.
constexpr ValueLocation kText{.isText = true, .offset = 0, .length = 12};
constexpr ValueLocation kNumber{.isText = false, .offset = 16};

// `different`: number of distinct texts and numbers.
std::unique_ptr<TableFile> MakeRows(std::size_t different) {
  auto file = std::make_unique<TableFile>(kRowLength, MemoryLimit{0, 0});
  std::uint64_t state = 1;
  // A linear congruential generator modulo 2^64. The shift keeps the upper 31 bits, since the low
  // bits of such a generator repeat after short periods. The fixed start gives the same rows in
  // each run.
  const auto next = [&] { return (state = state * 6364136223846793005 + 1442695040888963407) >> 33; };
  constexpr std::size_t kAtOnce = 100'000;
  for (std::size_t row = 0; row < kRows; row += kAtOnce) {
    RowMemory rows(kAtOnce * kRowLength);
    for (std::size_t at = 0; at < rows.size(); at += kRowLength) {
      // 16 characters and the final zero, which is not copied. The number 42 becomes
      // "text00000042" and four spaces.
      char text[17];
      std::snprintf(text, sizeof text, "text%08zu    ", static_cast<std::size_t>(next() % different));
      std::memcpy(rows.data() + at, text, 16);
      double values[1 + kColumns];
      // The first value is the number used as a key, the others are the ten columns to aggregate.
      for (double& value : values) value = static_cast<double>(next() % different);
      std::memcpy(rows.data() + at + 16, values, sizeof values);
    }
    (void)file->AddBlockToFile(std::move(rows), kAtOnce * kRowLength);
  }
  return file;
}

std::vector<KeyColumn> Keys(bool withText, bool withNumber) {
  std::vector<KeyColumn> keys;
  if (withText) keys.push_back({.place = kText, .width = 12});
  if (withNumber) keys.push_back({.place = kNumber});
  return keys;
}

// Finds the groups of all rows on one thread.
void FindKeys(benchmark::State& state, std::size_t different, const std::vector<KeyColumn>& columns) {
  const std::unique_ptr<TableFile> file = MakeRows(different);
  for (auto _ : state) {
    // New for each iteration, so that each one pays for inserting all keys and growing the table.
    GroupKeys keys(columns);
    RowReader reader({file.get()});
    // Room for the largest selection that the reader returns at once, as Find writes a group for
    // each row.
    std::uint32_t groups[SelectedRows::kMost];
    for (const BlockRowRange& run : SplitBlocks(*file)) {
      if (reader.Open(run).Failed()) return state.SkipWithError("not read");
      while (const SelectedRows* rows = reader.Next()) keys.Find(*rows, groups);
    }
    benchmark::DoNotOptimize(keys.Size());
  }
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(kRows));
}
BENCHMARK_CAPTURE(FindKeys, 1000_texts, 1'000, Keys(true, false))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FindKeys, 1000_numbers, 1'000, Keys(false, true))->Unit(benchmark::kMillisecond);
// Texts and numbers are drawn independently, so there are up to 30 * 30 = 900 groups.
BENCHMARK_CAPTURE(FindKeys, 30_texts_and_numbers, 30, Keys(true, true))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FindKeys, 1000000_texts, 1'000'000, Keys(true, false))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FindKeys, 1000000_numbers, 1'000'000, Keys(false, true))->Unit(benchmark::kMillisecond);

// Merges statistics of ten columns for nearly a million groups, on eight threads.
void MergeGroups(benchmark::State& state, const std::vector<KeyColumn>& columns) {
  // Four million draws from a million values miss about e^-4, or 1.8 %, of them, which leaves some
  // 982'000 groups.
  const std::unique_ptr<TableFile> file = MakeRows(1'000'000);
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads(*host);
  ThreadPool pool(threads, 8);
  std::vector<ValueLocation> places;
  for (std::size_t i = 0; i < kColumns; ++i)
    places.push_back({.isText = false, .offset = static_cast<std::int64_t>(24 + 8 * i)});
  const ColumnsPerGroup<SummaryStats> fresh(places);
  const RowSource source{file.get()};
  double peak = 0, result = 0;
  for (auto _ : state) {
    // Starts before the groups exist, so that their memory counts towards the peak.
    const MemoryPeak memory;
    Groups<ColumnsPerGroup<SummaryStats>> groups(columns, fresh, 64);
    HashAggregation<ColumnsPerGroup<SummaryStats>> pass(pool, source, columns);
    const Status status = pass.Run(groups, fresh, [](const GroupKeys&) { return true; });
    if (status.Failed()) return state.SkipWithError("failed");
    peak = std::max(peak, memory.Growth());
    // The size of the statistics alone, without keys, as a measure for judging the peak.
    result = static_cast<double>(groups.Size() * kColumns * sizeof(SummaryStats));
  }
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(kRows));
  state.counters["result"] = benchmark::Counter(result, {}, benchmark::Counter::kIs1024);
  state.counters["peak"] = benchmark::Counter(peak, {}, benchmark::Counter::kIs1024);
}
// Real time, because the work happens on the threads of the pool, whose processor time the calling
// thread does not show.
BENCHMARK_CAPTURE(MergeGroups, by_text, Keys(true, false))->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MergeGroups, by_number, Keys(false, true))->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
