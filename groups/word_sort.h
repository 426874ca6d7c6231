// Sorting by a 64-bit word that contains the packed key of a group, level or row, or its first bytes.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/process/memory_cache.h"

namespace zolt {

// The word to sort by, and the group, level or row that it belongs to.
struct WordEntry {
  std::uint64_t word;
  std::uint32_t partition;
  std::uint32_t number;
};
using WordEntries = AreaVector<WordEntry>;

// Stable sort.
void SortByWord(WordEntries& entries);
// The same with a buffer for as many entries.
void SortByWord(std::span<WordEntry> entries, WordEntry* buffer);

// Calls use(some) for each run of at least two entries with the same word.
template <typename Use>
void ForEqualWords(std::span<WordEntry> entries, Use use) {
  for (std::size_t begin = 0, end; begin < entries.size(); begin = end) {
    for (end = begin + 1; end < entries.size() && entries[end].word == entries[begin].word;) ++end;
    if (end - begin > 1) use(entries.subspan(begin, end - begin));
  }
}

}  // namespace zolt
