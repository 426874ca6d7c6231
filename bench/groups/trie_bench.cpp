// Ten million paths of three keys, in a trie and in std::map.
#include "groups/trie.h"

#include <benchmark/benchmark.h>

#include <array>
#include <map>
#include <tuple>

#include "bench/memory_peak.h"

namespace zolt {
namespace {

// Times filling, searching, sorting and serializing the containers on one shared list of
// pseudo-random paths. Each container is wrapped in a struct with the same Add, Find, Save and
// Load, so that the benchmark templates can take either of them; sorting is timed for the trie
// only. Fill builds a container from Paths(), inside the timed loop for adding and before it for
// the other benchmarks.
constexpr std::size_t kPaths = 10'000'000;

// Value of a path.
struct Count {
  double rows = 0;
  void Merge(const Count& other) { rows += other.rows; }
};
using Path = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;

// Created at the first call and shared from then on. Ten million draws from a billion possible
// paths give roughly 50,000 repeats, so a container ends up with slightly fewer entries than
// kPaths.
const std::vector<Path>& Paths() {
  static const std::vector<Path> all = [] {
    std::vector<Path> paths;
    std::uint64_t state = 1;
    const auto next = [&](std::uint32_t below) {
      state = state * 6364136223846793005 + 1442695040888963407;
      // Takes the upper half of the state, as the low bits of such a generator repeat quickly:
      // multiplier and increment are odd, so the lowest bit just alternates.
      return static_cast<std::uint32_t>((state >> 32) % below);
    };
    while (paths.size() < kPaths) paths.emplace_back(next(1000), next(1000), next(1000));
    return paths;
  }();
  return all;
}

// Counts paths in a trie.
struct InTrie {
  Trie<Count> all;
  void Add(const Path& path) {
    const auto& [a, b, c] = path;
    // Read from the inside out: the place of each key is the parent of the next one, and only the
    // place of the last key counts the row.
    ++all[all.Add(all.Add(all.Add(kTrieRoot, a), b), c)].rows;
  }
  double Find(const Path& path) const {
    const auto& [a, b, c] = path;
    // Results are dereferenced unchecked, so the path must have been added. FindPaths looks up
    // just the paths that Fill added.
    return all[*all.Find(*all.Find(*all.Find(kTrieRoot, a), b), c)].rows;
  }
  void Save(std::vector<std::byte>& bytes) const { all.Save(bytes); }
  void Load(std::span<const std::byte> bytes) { (void)all.Merge(bytes); }
};

// The same in a std::map, as the baseline.
struct InMap {
  std::map<Path, Count> all;
  void Add(const Path& path) { ++all[path].rows; }
  double Find(const Path& path) const { return all.find(path)->second.rows; }
  void Save(std::vector<std::byte>& bytes) const {
    for (const auto& [path, count] : all) {
      Append(bytes, std::apply([](auto... keys) { return std::array{keys...}; }, path));
      Append(bytes, count);
    }
  }
  void Load(std::span<const std::byte> bytes) {
    std::array<std::uint32_t, 3> keys;
    for (Count count; TakeValue(bytes, keys) && TakeValue(bytes, count);) {
      // Save writes in the order of the map, so each path belongs at the end, and the hint spares
      // the search for its position.
      all.emplace_hint(all.end(), Path{keys[0], keys[1], keys[2]}, count);
    }
  }
};

template <typename Container>
Container Fill() {
  Container container;
  for (const Path& path : Paths()) container.Add(path);
  return container;
}

void Report(benchmark::State& state) {
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(kPaths));
}

// Adds paths in batches, as a scan does.
struct InTrieByBatch : InTrie {
  // Must divide kPaths, because paths of an incomplete batch stay in keys and are not counted:
  // 10,000,000 paths make 10,000 full batches.
  static constexpr std::size_t kBatch = 1000;
  std::uint32_t keys[3][kBatch];
  std::size_t size = 0;

  void Add(const Path& path) {
    std::tie(keys[0][size], keys[1][size], keys[2][size]) = path;
    if (++size == kBatch) AddBatch();
  }
  void AddBatch() {
    std::uint32_t numbers[kBatch] = {};
    // Each level replaces the numbers of the parents by those of their children, so the levels
    // must run in this order.
    for (std::uint32_t level = 1; level <= 3; ++level) all.Add(level, numbers, keys[level - 1]);
    for (const std::uint32_t number : numbers) ++all[{3, number}].rows;
    size = 0;
  }
};

template <typename Container>
void AddPaths(benchmark::State& state) {
  (void)Paths();
  double peak = 0;
  for (auto _ : state) {
    const MemoryPeak memory;
    benchmark::DoNotOptimize(Fill<Container>());
    // The container is gone by now, but the peak still includes it.
    peak = memory.Growth();
  }
  Report(state);
  state.counters["peak"] = benchmark::Counter(peak, {}, benchmark::Counter::kIs1024);
}
BENCHMARK(AddPaths<InTrie>)->Unit(benchmark::kMillisecond);
BENCHMARK(AddPaths<InTrieByBatch>)->Unit(benchmark::kMillisecond);
BENCHMARK(AddPaths<InMap>)->Unit(benchmark::kMillisecond);

template <typename Container>
void FindPaths(benchmark::State& state) {
  const auto container = Fill<Container>();
  for (auto _ : state) {
    double rows = 0;
    for (const Path& path : Paths()) rows += container.Find(path);
    benchmark::DoNotOptimize(rows);
  }
  Report(state);
}
BENCHMARK(FindPaths<InTrie>)->Unit(benchmark::kMillisecond);
BENCHMARK(FindPaths<InMap>)->Unit(benchmark::kMillisecond);

void SortPaths(benchmark::State& state) {
  const auto container = Fill<InTrie>();
  for (auto _ : state) {
    // Sorts a fresh copy, as later iterations would otherwise get sorted input. The time includes
    // the copy.
    auto sorted = container.all;
    sorted.Sort();
    benchmark::DoNotOptimize(sorted);
  }
  Report(state);
}
BENCHMARK(SortPaths)->Unit(benchmark::kMillisecond);

// Serialization for another process, without the transfer.
template <typename Container>
void SendPaths(benchmark::State& state) {
  const auto container = Fill<Container>();
  for (auto _ : state) {
    std::vector<std::byte> bytes;
    container.Save(bytes);
    Container received;
    received.Load(bytes);
    benchmark::DoNotOptimize(received);
  }
  Report(state);
}
BENCHMARK(SendPaths<InTrie>)->Unit(benchmark::kMillisecond);
BENCHMARK(SendPaths<InMap>)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
