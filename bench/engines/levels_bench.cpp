// Collects the levels of a text column, as a table does after its rows have been loaded: two million rows.
// The arguments are the number of distinct texts and the number of threads.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>

#include "engines/values/class_levels.h"

namespace zolt {
namespace {

// Measures how long it takes to find the distinct texts of a column. AddTexts fills a table once
// with reproducible texts; each iteration then groups the rows by text with a HashAggregation and
// hands the groups to CollectLevels.
constexpr std::size_t kRows = 2'000'000;
constexpr std::size_t kWidth = 16;
constexpr std::size_t kPartitions = 64;

void AddTexts(std::uint64_t different, TableFile& file) {
  RowMemory rows(kRows * kWidth);
  std::uint64_t state = 1;
  for (std::size_t at = 0; at < rows.size(); at += kWidth) {
    // A linear congruential generator modulo 2^64. Its low bits repeat after short periods, so the
    // text is chosen by the upper 32 bits.
    state = state * 6364136223846793005 + 1442695040888963407;
    char text[kWidth + 1];
    std::snprintf(text, sizeof text, "customer%08llx",
                  static_cast<unsigned long long>((state >> 32) % different));
    // The prefix and eight hexadecimal digits fill the 16 bytes exactly, as in customer000f423f
    // for 999,999. The terminating zero stays behind in `text`.
    std::memcpy(rows.data() + at, text, kWidth);
  }
  if (file.AddBlockToFile(std::move(rows), kRows * kWidth).Failed()) std::abort();
}

void LevelsOfTexts(benchmark::State& state) {
  const MemoryLimit noLimit{.percent = 100};
  TableFile file(kWidth, noLimit);
  AddTexts(static_cast<std::uint64_t>(state.range(0)), file);
  const RowSource source{.file = &file};
  const std::vector<KeyColumn> keys{
      {.place = {.isText = true, .offset = 0, .length = kWidth}, .width = kWidth, .keepsMissing = true}};
  const auto host = CreateHostHandle();
  ThreadCache cache(*host);
  ThreadPool pool(cache, static_cast<std::size_t>(state.range(1)));
  CountedLevels levels;
  for (auto _ : state) {
    // Levels and groups start empty in each iteration, otherwise later ones would find the texts
    // already there.
    levels = {};
    Groups<StatePerGroup<RowCount>> found(keys, {}, kPartitions);
    HashAggregation<StatePerGroup<RowCount>> pass(pool, source, keys);
    const Status status = pass.Run(found, {}, [](const GroupKeys&) { return true; });
    if (status.Failed() || CollectLevels(found, {}, noLimit, levels).Failed()) {
      return state.SkipWithError("no levels");
    }
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(kRows) * state.iterations());
  // Can be less than the argument: two million draws from a million texts leave about 13% of them
  // unused.
  state.counters["levels"] = static_cast<double>(levels.rows.size());
}
BENCHMARK(LevelsOfTexts)
    ->ArgsProduct({{100, 1'000'000}, {1, 8}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace zolt
