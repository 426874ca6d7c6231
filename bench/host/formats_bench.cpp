// Formatting and parsing of numbers. Formatted numbers are group keys, created millions of times.
#include "host/api/formats.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

namespace zolt {
namespace {

// Numbers without decimals, with two, and with all.
enum Kind { Whole, Prices, Measures };

// The fixed seed gives each run and each benchmark the same 4,096 numbers for a kind.
std::vector<double> Numbers(int kind) {
  std::mt19937_64 bits(1);
  std::vector<double> numbers(4096);
  for (double& number : numbers) {
    const auto whole = static_cast<double>(bits() % 1000000);
    // For example, 123456 stays as it is, becomes 1234.56 as a price, or about 0.351363 with a
    // long tail of decimals as a measure.
    number = kind == Whole ? whole : kind == Prices ? whole / 100 : std::sqrt(whole) * 1e-3;
  }
  return numbers;
}

void BestFormat(benchmark::State& state) {
  // The format is looked up once, so that the loop times only the writing.
  const auto format = Formatter(*CreateTranscoder(kUtf8)).GetFormat(U"BEST");
  const auto numbers = Numbers(static_cast<int>(state.range(0)));
  char field[12];
  for (auto _ : state) {
    for (const double number : numbers) {
      format->Write(number, field);
      benchmark::DoNotOptimize(field);
    }
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations() * numbers.size()));
}
BENCHMARK(BestFormat)->ArgName("kind")->Arg(Whole)->Arg(Prices)->Arg(Measures);

void ReadNumber(benchmark::State& state) {
  std::vector<std::string> texts;
  // Texts are prepared before the loop, which leaves only parsing in the measured time.
  // NumberToText gets 12 here, the same number as the length of the field in BestFormat.
  for (const double number : Numbers(static_cast<int>(state.range(0))))
    texts.push_back(NumberToText(number, 12));
  for (auto _ : state) {
    for (const std::string& text : texts) benchmark::DoNotOptimize(TextToNumber(text));
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations() * texts.size()));
}
BENCHMARK(ReadNumber)->ArgName("kind")->Arg(Whole)->Arg(Measures);

}  // namespace
}  // namespace zolt
