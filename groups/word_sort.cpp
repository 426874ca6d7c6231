#include "groups/word_sort.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <utility>

namespace zolt {
namespace {

constexpr std::size_t kFewEntries = 24;

// Insertion sort, for entries close to their final position. `to` may be the same memory.
void InsertEach(std::span<const WordEntry> entries, WordEntry* to) {
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const WordEntry entry = entries[i];
    std::size_t place = i;
    for (; place > 0 && to[place - 1].word > entry.word; --place) to[place] = to[place - 1];
    to[place] = entry;
  }
}

}  // namespace

// Distribution sort: divides the range of the words into about as many buckets as there are entries, so that
// most buckets have at most a few. Larger buckets are sorted recursively.
void SortByWord(std::span<WordEntry> entries, WordEntry* buffer) {
  constexpr std::size_t kInCache = std::size_t{1} << 16;  // in entries
  constexpr int kBitsForMany = 10;
  if (entries.size() <= kFewEntries) return InsertEach(entries, entries.data());
  std::uint64_t least = entries[0].word, most = least;
  for (const WordEntry& entry : entries) {
    least = std::min(least, entry.word);
    most = std::max(most, entry.word);
  }
  if (least == most) return;
  const int bits =
      entries.size() > kInCache ? kBitsForMany : static_cast<int>(std::bit_width(entries.size())) + 1;
  const int shift = std::max(static_cast<int>(std::bit_width(most - least)) - bits, 0);
  const auto bucketOf = [=](std::uint64_t word) { return (word - least) >> shift; };
  std::vector<std::uint32_t> places(bucketOf(most) + 1);
  for (const WordEntry& entry : entries) ++places[bucketOf(entry.word)];
  std::vector<std::pair<std::uint32_t, std::uint32_t>> largeBuckets;  // begin and size of large buckets
  std::uint32_t begin = 0;
  for (std::uint32_t& place : places) {
    if (place > kFewEntries) largeBuckets.emplace_back(begin, place);
    begin += std::exchange(place, begin);
  }
  for (const WordEntry& entry : entries) buffer[places[bucketOf(entry.word)]++] = entry;
  for (const auto& [first, size] : largeBuckets) SortByWord({buffer + first, size}, &entries[first]);
  InsertEach({buffer, entries.size()}, entries.data());
}

void SortByWord(WordEntries& entries) { SortByWord(entries, WordEntries(entries.size()).data()); }

}  // namespace zolt
