// Sorts ten million ratings into a sparse matrix by user and by item.
#include "sparse/sparse_matrix.h"

#include <benchmark/benchmark.h>

#include "bench/reproducible_random.h"
#include "host/api/kernel.h"

namespace zolt {
namespace {

void OrderRatings(benchmark::State& state) {
  constexpr std::size_t kLists = 16, kOfEach = 10'000'000 / kLists;
  constexpr std::uint32_t kUsers = 1 << 18, kItems = 1 << 13;
  std::vector<std::vector<SparseEntry<double>>> lists(kLists);
  for (std::size_t i = 0; i < kLists * kOfEach; ++i) {
    const auto user = static_cast<std::uint32_t>(Skewed(i, 0, 10, 18)),
               item = static_cast<std::uint32_t>(Skewed(i, 1, 6, 13));
    lists[i / kOfEach].push_back({user, item, static_cast<double>(1 + Pick(i, 2, 5))});
  }
  CacheFreedMemory();  // as servers do
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads(*host);
  ThreadPool pool(threads, static_cast<std::size_t>(state.range()));
  for (auto _ : state) {
    SparseMatrix<double> ratings;
    const auto keepBoth = [](double&, double) { return false; };
    if (ratings.Make(pool, lists, kUsers, kItems, keepBoth).Failed()) return state.SkipWithError("not made");
    benchmark::DoNotOptimize(ratings.Entries());
  }
}
BENCHMARK(OrderRatings)->ArgName("threads")->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
