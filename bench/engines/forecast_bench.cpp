// Cost of choosing a forecast model for a series and applying it.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <vector>

#include "engines/forecast/forecast.h"

namespace zolt {
namespace {

constexpr std::size_t kSeries = 100;

// Ten years of monthly values with a season and a drifting level.
std::vector<std::vector<double>> MakeMonths() {
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  std::vector<std::vector<double>> all(kSeries);
  for (std::vector<double>& months : all) {
    double level = 200 + 20 * normal(engine);
    for (int month = 0; month < 120; ++month) {
      level += 0.3 + 2 * normal(engine);
      months.push_back(level + 15 * std::sin(month * 0.5236) + 5 * normal(engine));
    }
  }
  return all;
}

void ForecastMonths(benchmark::State& state) {
  const std::vector<std::vector<double>> all = MakeMonths();
  for (auto _ : state) {
    for (const std::vector<double>& months : all) {
      benchmark::DoNotOptimize(MakeForecast({months}, {.season = 12, .ahead = 12}));
    }
  }
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(kSeries));
}
BENCHMARK(ForecastMonths)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
