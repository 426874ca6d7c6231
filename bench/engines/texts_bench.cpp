// Words per second with part-of-speech tagging and lemmatization, and topics of many texts.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <utility>

#include "engines/texts/parser.h"
#include "engines/texts/term_matrix.h"
#include "host/api/kernel.h"
#include "numeric/linear/eigenvalues.h"

namespace zolt {
namespace {

// Measures the parsing of English sentences, products with a term matrix and the search for
// singular values. Fill creates the matrix block by block from a generator with the default seed,
// so that runs are comparable, while its callers choose the distribution of terms through `pick`.
// The benchmarks with a matrix use the pool of OneThread. The last benchmark replaces the matrix
// by a simple formula, which leaves mainly the cost of FindSingularValues itself.
void ParseEnglish(benchmark::State& state) {
  constexpr std::string_view kTexts[] = {
      "The committee has not yet decided when the next meeting will take place.",
      "Several students were reading in the library when the lights went out.",
      "He couldn't remember where he had parked his car, and the engine stopped.",
      "Prices have fallen faster than analysts expected in the second quarter."};
  TextKeys keys;
  // Made before the loop, so that loading the lexicon is not part of the time.
  TextParser parser(Language::English, LoadLexicon(Language::English, {}), {}, keys);
  std::int64_t words = 0;
  for (auto _ : state) {
    for (const std::string_view text : kTexts) words += static_cast<std::int64_t>(parser.Parse(text).size());
  }
  state.SetItemsProcessed(words);
}
BENCHMARK(ParseEnglish);

// `pick(random)` returns a term and its count in a text.
template <typename Pick>
void Fill(TermMatrix& cells, std::uint32_t texts, std::uint32_t terms, std::uint32_t ofText, Pick pick) {
  // Must come first, since the blocks and their ranges of texts are asked for below.
  cells.Prepare(texts, {1, 2, 3, 4}, std::vector<double>(terms, 0.5));
  std::mt19937 random;
  for (std::size_t block = 0; block < cells.Blocks(); ++block) {
    std::vector<TermMatrix::Entry> entries;
    const auto [begin, end] = cells.TextsOf(block);
    for (std::uint32_t text = begin; text < end; ++text) {
      for (std::uint32_t i = 0; i < ofText; ++i) {
        const auto [term, count] = pick(random);
        // Entries are ordered by text but not by term, and a term can occur twice in a text.
        entries.push_back({text, term, count});
      }
    }
    cells.SetBlock(block, entries);
  }
}
using Picked = std::pair<std::uint32_t, std::uint32_t>;

// A thread pool with a single thread.
struct OneThread {
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};
  ThreadPool pool{cache, 1};
};

// 45 terms per text with a frequency distribution like that of words. On one thread.
void MultiplyTextCells(benchmark::State& state) {
  constexpr std::uint32_t kTexts = 200'000, kTerms = 1 << 17, kOfText = 45;
  constexpr std::size_t kWidth = 8;
  OneThread thread;
  TermMatrix cells;
  Fill(cells, kTexts, kTerms, kOfText, [](std::mt19937& random) {
    // The exponent is uniform from 0 to just below 17, so each doubling of the term number is
    // equally likely: term 1 gets 1/17 of the draws, terms 2 and 3 share as much. The frequency
    // falls roughly as 1 / term.
    const auto term = static_cast<std::uint32_t>(std::exp2(random() % 1'700'000 / 1e5));
    // Multiplying by an odd number modulo 2^17 permutes the terms and scatters the frequent ones:
    // 2, 3 and 4 become 81,006, 121,509 and 30,940. The product can exceed 32 bits, but wrapping
    // does not change the remainder, since 2^17 divides 2^32.
    return Picked(term * 40'503 % kTerms, static_cast<std::uint32_t>(random() % 4));
  });
  const std::vector<double> x(kTerms * kWidth, 1);
  std::vector<double> y(x.size());
  for (auto _ : state) {
    if (cells.Multiply(thread.pool, x.data(), kWidth, y.data()).Failed()) std::abort();
    benchmark::DoNotOptimize(y.data());
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations()) * kTexts * kOfText);
}
BENCHMARK(MultiplyTextCells)->Unit(benchmark::kMillisecond);

// Texts without topics: all words are independent and equally frequent. On one thread.
void FindTopicsWhereThereAreNone(benchmark::State& state) {
  constexpr std::uint32_t kTexts = 100'000, kTerms = 20'000, kOfText = 20;
  OneThread thread;
  TermMatrix cells;
  Fill(cells, kTexts, kTerms, kOfText,
       [](std::mt19937& random) { return Picked(static_cast<std::uint32_t>(random() % kTerms), 1); });
  std::size_t columns = 0;
  const auto multiply = [&](const double* x, std::size_t width, double* y) {
    // Counts columns rather than calls, because the search chooses how many vectors it multiplies
    // at once.
    columns += width;
    return cells.Multiply(thread.pool, x, width, y);
  };
  for (auto _ : state) {
    SingularValues found;
    if (FindSingularValues({.rows = kTerms, .count = 8, .multiply = multiply}, found).Failed()) std::abort();
    benchmark::DoNotOptimize(found.values.data());
  }
  state.counters["products"] = static_cast<double>(columns) / static_cast<double>(state.iterations());
}
BENCHMARK(FindTopicsWhereThereAreNone)->Unit(benchmark::kMillisecond);

// On one thread, with a matrix whose products cost next to nothing.
void FindHundredSingularValues(benchmark::State& state) {
  constexpr std::size_t kRows = 20'000;
  const auto multiply = [](const double* x, std::size_t width, double* y) {
    // A diagonal matrix with 1, 1/2, 1/3 and so on. The columns are interleaved, so i / width is
    // the row: with width 8, number 17 is in row 2 and is divided by 3.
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
