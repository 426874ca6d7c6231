// Reads ten million rows with two of a million keys each.
#include "sparse/key_pairs.h"

#include <benchmark/benchmark.h>

#include <cstring>

namespace zolt {
namespace {

// Builds a table of random vertex pairs and measures how long KeyPairs takes to read it into a
// matrix. MakeEdges stores two text keys per row, and ReadPairs describes their places and reads
// them with 1 or 8 threads. Table and pool are created before timing, the graph anew in each
// iteration.
constexpr std::size_t kRowLength = 32, kRows = 10'000'000;

std::unique_ptr<TableFile> MakeEdges() {
  auto file = std::make_unique<TableFile>(kRowLength, MemoryLimit{0, 0});
  std::uint64_t state = 1;
  const auto next = [&] { return (state = state * 6364136223846793005 + 1442695040888963407) >> 33; };
  constexpr std::size_t kAtOnce = 100'000;
  for (std::size_t row = 0; row < kRows; row += kAtOnce) {
    RowMemory rows(kAtOnce * kRowLength);
    // Moves by half a row, so each row receives two keys, at bytes 0 and 16.
    for (std::size_t at = 0; at < rows.size(); at += kRowLength / 2) {
      char text[17];
      // Six letters, six digits and four blanks make 16 characters, and the 17th is the
      // terminator, which is not copied.
      std::snprintf(text, sizeof text, "vertex%06zu    ", static_cast<std::size_t>(next() % 1'000'000));
      std::memcpy(rows.data() + at, text, 16);
    }
    (void)file->AddBlockToFile(std::move(rows), kAtOnce * kRowLength);
  }
  return file;
}

void ReadPairs(benchmark::State& state) {
  const std::unique_ptr<TableFile> file = MakeEdges();
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  const std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  ThreadCache threads(*host);
  ThreadPool pool(threads, static_cast<std::size_t>(state.range(0)));
  // Both keys span 12 bytes, which leaves out the four blanks of padding.
  const auto end = [](std::int64_t offset) {
    return KeyColumn{.place = {.isText = true, .offset = offset, .length = 12}, .width = 12};
  };
  const PairColumns edges{.row = end(0), .column = end(16)};
  for (auto _ : state) {
    KeyPairs<NoValue> graph(pool);
    const auto merge = [](NoValue&, NoValue) {};
    if (graph.Read(grid->World(), RowSource{file.get()}, edges, GroupsAt::General, merge).Failed()) {
      return state.SkipWithError("not read");
    }
    benchmark::DoNotOptimize(graph.matrix.Entries());
  }
}
BENCHMARK(ReadPairs)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
