#include "groups/word_order.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <utility>

namespace zolt {
namespace {

constexpr std::size_t kFewEntries = 24;

// Fast where none has far to go. `to` may be where they are.
void InsertEach(std::span<const WordEntry> entries, WordEntry* to) {
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const WordEntry entry = entries[i];
    std::size_t place = i;
    for (; place > 0 && to[place - 1].word > entry.word; --place) to[place] = to[place - 1];
    to[place] = entry;
  }
}

}  // namespace

// The span of the words is cut into about as many parts as there are entries, so that most are alone in
// theirs. Where many come together, that is done again.
void SortByWord(std::span<WordEntry> entries, WordEntry* room) {
  constexpr std::size_t kInCache = std::size_t{1} << 16;  // entries
  constexpr int kBitsOfMore = 10;
  if (entries.size() <= kFewEntries) return InsertEach(entries, entries.data());
  std::uint64_t least = entries[0].word, most = least;
  for (const WordEntry& entry : entries) {
    least = std::min(least, entry.word);
    most = std::max(most, entry.word);
  }
  if (least == most) return;
  const int bits =
      entries.size() > kInCache ? kBitsOfMore : static_cast<int>(std::bit_width(entries.size())) + 1;
  const int shift = std::max(static_cast<int>(std::bit_width(most - least)) - bits, 0);
  const auto partOf = [=](std::uint64_t word) { return (word - least) >> shift; };
  std::vector<std::uint32_t> places(partOf(most) + 1);
  for (const WordEntry& entry : entries) ++places[partOf(entry.word)];
  std::vector<std::pair<std::uint32_t, std::uint32_t>> crowds;  // where each begins, and its size
  std::uint32_t begin = 0;
  for (std::uint32_t& place : places) {
    if (place > kFewEntries) crowds.emplace_back(begin, place);
    begin += std::exchange(place, begin);
  }
  for (const WordEntry& entry : entries) room[places[partOf(entry.word)]++] = entry;
  for (const auto& [first, size] : crowds) SortByWord({room + first, size}, &entries[first]);
  InsertEach({room, entries.size()}, entries.data());
}

void SortByWord(WordEntries& entries) { SortByWord(entries, WordEntries(entries.size()).data()); }

}  // namespace zolt
