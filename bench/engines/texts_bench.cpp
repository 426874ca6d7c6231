// Words a second, with their parts in the sentence and base forms, and topics of many texts.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "engines/texts/parser.h"
#include "numeric/linear/factors.h"

namespace zolt {
namespace {

void ParseEnglish(benchmark::State& state) {
  constexpr std::string_view kTexts[] = {
      "The committee has not yet decided when the next meeting will take place.",
      "Several students were reading in the library when the lights went out.",
      "He couldn't remember where he had parked his car, and the engine stopped.",
      "Prices have fallen faster than analysts expected in the second quarter."};
  TextKeys keys;
  TextParser parser(Language::English, LoadLexicon(Language::English, {}), {}, keys);
  std::int64_t words = 0;
  for (auto _ : state) {
    for (const std::string_view text : kTexts) words += static_cast<std::int64_t>(parser.Parse(text).size());
  }
  state.SetItemsProcessed(words);
}
BENCHMARK(ParseEnglish);

// On one processor, of a matrix whose products cost next to nothing.
void FindHundredSingularValues(benchmark::State& state) {
  constexpr std::size_t kRows = 20'000;
  const auto multiply = [](const double* x, std::size_t width, double* y) {
    for (std::size_t i = 0; i < kRows * width; ++i) y[i] = x[i] / (1 + static_cast<double>(i / width));
    return Status();
  };
  for (auto _ : state) {
    SingularValues found;
    if (FindSingularValues({.rows = kRows, .count = 100, .multiply = multiply}, found).Failed()) std::abort();
    benchmark::DoNotOptimize(found.values.data());
  }
}
BENCHMARK(FindHundredSingularValues)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
