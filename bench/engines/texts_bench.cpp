// Words a second, with their parts in the sentence and base forms, and topics of many texts.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "engines/texts/parser.h"
#include "engines/texts/text_cells.h"
#include "host/api/kernel.h"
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

// Of 45 terms in each text, few of which are frequent, as words are. On one processor.
void MultiplyTextCells(benchmark::State& state) {
  constexpr std::uint32_t kTexts = 200'000, kTerms = 1 << 17, kOfText = 45;
  constexpr std::size_t kWidth = 8;
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache(*host);
  WorkerPool pool(cache, 1);
  TextCells cells;
  cells.Prepare(kTexts, {1, 2, 3, 4}, std::vector<double>(kTerms, 0.5));
  std::mt19937 random;
  for (std::size_t block = 0; block < cells.Blocks(); ++block) {
    std::vector<TextCells::Entry> entries;
    const auto [begin, end] = cells.TextsOf(block);
    for (std::uint32_t text = begin; text < end; ++text) {
      for (std::uint32_t i = 0; i < kOfText; ++i) {
        const auto term = static_cast<std::uint32_t>(std::exp2(random() % 1'700'000 / 1e5));
        entries.push_back({text, term * 40'503 % kTerms, static_cast<std::uint32_t>(random() % 4)});
      }
    }
    cells.SetBlock(block, entries);
  }
  const std::vector<double> x(kTerms * kWidth, 1);
  std::vector<double> y(x.size());
  for (auto _ : state) {
    if (cells.Multiply(pool, x.data(), kWidth, y.data()).Failed()) std::abort();
    benchmark::DoNotOptimize(y.data());
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations()) * kTexts * kOfText);
}
BENCHMARK(MultiplyTextCells)->Unit(benchmark::kMillisecond);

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
