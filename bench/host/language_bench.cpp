// Text comparison, which sorting calls for every row, and conversion of encodings, which every reply needs.
#include "host/api/language.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

namespace zolt {
namespace {

// Times comparison of neighboring names by a collator and the round trip of names through a
// transcoder. Both benchmarks get 1,024 names of 16 random characters from this function, and
// choose the set of letters by an argument. The fixed seed makes the names repeatable, and drawing
// from decoded characters keeps letters of several bytes whole.
std::vector<std::string> Names(std::string_view letters) {
  std::mt19937_64 bits(1);
  const Text characters = FromUtf8(letters);
  std::vector<std::string> names;
  for (int i = 0; i < 1024; ++i) {
    Text name;
    for (int j = 0; j < 16; ++j) name.push_back(characters[bits() % characters.size()]);
    names.push_back(ToUtf8(name));
  }
  return names;
}

// Both sets have 14 characters. The second has accented letters in place of an a, two of the e and
// the n.
constexpr std::string_view kLetters[] = {"aabcdeeeirstn ", "aäbcdeéëirstñ "};

void Compare(benchmark::State& state) {
  const auto names = Names(kLetters[state.range(1)]);
  const auto collator =
      CreateCollator(*CreateLocale(U"en_US"), kUtf8, static_cast<Collation>(state.range(0)));
  for (auto _ : state) {
    for (std::size_t i = 1; i < names.size(); ++i) {
      benchmark::DoNotOptimize(collator->Compare(names[i - 1], names[i]));
    }
  }
  // 1,024 names have 1,023 pairs of neighbors.
  state.SetItemsProcessed(state.iterations() * 1023);
}
BENCHMARK(Compare)->ArgNames({"uca", "accents"})->Args({0, 0})->Args({1, 0})->Args({1, 1});

void Convert(benchmark::State& state) {
  const auto names = Names(kLetters[state.range(0)]);
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  // Ample for 16 characters, which take at most 32 bytes with these letters.
  QJChar characters[64];
  char bytes[64];
  for (auto _ : state) {
    for (const std::string& name : names) {
      const auto decoded = utf8.Decode(name, characters);
      benchmark::DoNotOptimize(utf8.Encode({characters, decoded.length}, bytes));
    }
  }
  state.SetItemsProcessed(state.iterations() * 1024);
}
BENCHMARK(Convert)->ArgName("accents")->Arg(0)->Arg(1);

}  // namespace
}  // namespace zolt
