// Evaluates clauses on 10 million rows of 61 bytes with 8 threads. Reading one number of every row is the
// baseline.
#include "row_language/where.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <thread>
#include <vector>

namespace zolt {
namespace {

// Compares compiled clauses with a plain read of one number per row over the same shared rows.
// OnAllThreads starts 8 threads in each iteration and gives each an equal range, so the cost of
// starting threads is in both results. The clause is compiled once, while every thread creates its
// own program from it.
constexpr std::size_t kRows = 10'000'000;
constexpr std::size_t kRowLength = 61;
constexpr std::size_t kThreads = 8;

// Rows with seven numbers: v1 from 0 to 4.99, the others from 0 to 999.
const std::vector<char>& Rows() {
  static const std::vector<char> rows = [] {
    std::vector<char> made(kRows * kRowLength, ' ');
    std::uint64_t state = 1;
    for (std::size_t row = 0; row < kRows; ++row) {
      for (std::size_t column = 0; column < 7; ++column) {
        state = state * 6364136223846793005 + 1442695040888963407;
        // The shift keeps 24 random bits, and dividing by 2^24 maps them to [0, 1) before scaling.
        const double value = static_cast<double>(state >> 40) / (1 << 24) * (column == 0 ? 5 : 1000);
        // Rows of 61 bytes put most numbers at unaligned addresses, so they are copied rather than
        // accessed through a double pointer.
        std::memcpy(&made[row * kRowLength + column * 8], &value, sizeof value);
      }
    }
    return made;
  }();
  return rows;
}

template <typename Body>
void OnAllThreads(Body body) {
  std::vector<std::thread> threads;
  for (std::size_t thread = 0; thread < kThreads; ++thread) {
    // Each thread gets 1,250,000 rows. The division has to be exact, since rows left over would
    // belong to no thread.
    threads.emplace_back([=] { body(thread, kRows / kThreads * thread, kRows / kThreads * (thread + 1)); });
  }
  for (std::thread& thread : threads) thread.join();
}

void ReadRows(benchmark::State& state) {
  // Calling Rows here builds the data before the timed loop starts.
  const char* rows = Rows().data();
  for (auto _ : state) {
    OnAllThreads([rows](std::size_t, std::size_t begin, std::size_t end) {
      double sum = 0;
      for (std::size_t row = begin; row < end; ++row) {
        double value;
        std::memcpy(&value, rows + row * kRowLength, sizeof value);
        sum += value;
      }
      benchmark::DoNotOptimize(sum);
    });
  }
}
BENCHMARK(ReadRows)->Unit(benchmark::kMillisecond)->UseRealTime();

void SelectRows(benchmark::State& state, TextView text) {
  const auto resolve = [](TextView name) -> std::optional<ValueLocation> {
    // The last character of the name gives the column, so v4 is found at offset 24. This works for
    // names that end in a single digit from 1 to 7.
    return ValueLocation{.isText = false, .offset = 8 * static_cast<std::int64_t>(name.back() - '1')};
  };
  std::shared_ptr<const WhereClause> clause;
  if (CompileWhere({{text, resolve}}, {.encoding = CreateTranscoder(kUtf8)}, clause).Failed()) return;
  const char* rows = Rows().data();
  std::size_t selected[kThreads];
  for (auto _ : state) {
    OnAllThreads([&, rows](std::size_t thread, std::size_t begin, std::size_t end) {
      const auto program = clause->CreateProgram();
      std::size_t count = 0;
      // Select takes at most kMaxRows rows, and the last batch of a range is cut to what remains.
      for (std::size_t row = begin; row < end; row += WhereProgram::kMaxRows) {
        count +=
            program
                ->Select({rows + row * kRowLength, kRowLength, std::min(WhereProgram::kMaxRows, end - row)})
                .size();
      }
      // Each thread writes just its own element, so no lock is needed; the sum is formed after the
      // threads have been joined.
      selected[thread] = count;
    });
  }
  std::size_t total = 0;
  for (const std::size_t count : selected) total += count;
  state.counters["selected"] = static_cast<double>(total);
}
BENCHMARK_CAPTURE(SelectRows, and, U"v1 > 2 and v4 < 500")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(SelectRows, or, U"v1 > 2 or v4 < 500")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(SelectRows, sum, U"v1 + v2 * v3 > 300000")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
