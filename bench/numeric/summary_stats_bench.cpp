// Adding values to summary statistics, one by one and in batches.
#include "numeric/statistics/summary_stats.h"

#include <benchmark/benchmark.h>

#include <array>

namespace zolt {
namespace {

// Adds the same 256 numbers to one SummaryStats as a whole array or value by value, so the two
// item rates compare directly. The statistics outlive the timed loop and accumulate over all its
// iterations.
std::array<double, 256> Values() {
  std::array<double, 256> values;
  // 1009 is prime, so the 256 values are distinct: 0, 856, 703 and so on.
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = static_cast<double>(i * 7919 % 1009);
  return values;
}

void AddMany(benchmark::State& state) {
  const auto values = Values();
  SummaryStats stats;
  for (auto _ : state) stats.Add(values);
  benchmark::DoNotOptimize(stats);
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(values.size()));
}
BENCHMARK(AddMany);

void AddOneByOne(benchmark::State& state) {
  const auto values = Values();
  SummaryStats stats;
  for (auto _ : state) {
    for (const double value : values) stats.Add(value);
  }
  benchmark::DoNotOptimize(stats);
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(values.size()));
}
BENCHMARK(AddOneByOne);

}  // namespace
}  // namespace zolt
