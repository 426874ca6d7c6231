#include "groups/word_order.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <numeric>

namespace zolt {

// Some bits after the others, from the last ones on that aren't the same in all words.
void SortByWord(WordEntries& entries) {
  constexpr int kBits = 11;
  if (entries.empty()) return;
  std::uint64_t different = 0;
  for (const WordEntry& entry : entries) different |= entry.word ^ entries.front().word;
  WordEntries sorted(different == 0 ? 0 : entries.size());
  while (different != 0) {
    const int shift = std::countr_zero(different);
    const auto digitOf = [=](const WordEntry& entry) { return entry.word >> shift & ((1u << kBits) - 1); };
    std::array<std::size_t, 1 << kBits> places{};
    for (const WordEntry& entry : entries) ++places[digitOf(entry)];
    std::exclusive_scan(places.begin(), places.end(), places.begin(), std::size_t{0});
    for (const WordEntry& entry : entries) sorted[places[digitOf(entry)]++] = entry;
    entries.swap(sorted);
    different = different >> shift >> kBits << kBits << shift;
  }
}

}  // namespace zolt
