// Sorts groups, levels or rows by a word in which their keys stand side by side, or begin.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/process/heap.h"

namespace zolt {

struct WordEntry {
  std::uint64_t word;
  std::uint32_t partition;
  std::uint32_t number;
};
using WordEntries = AreaVector<WordEntry>;

// Those with the same word keep their order.
void SortByWord(WordEntries& entries);
// The same with room for as many entries.
void SortByWord(std::span<WordEntry> entries, WordEntry* room);

// Calls use(some) wherever several entries with the same word follow each other.
template <typename Use>
void ForAlike(std::span<WordEntry> entries, Use use) {
  for (std::size_t begin = 0, end; begin < entries.size(); begin = end) {
    for (end = begin + 1; end < entries.size() && entries[end].word == entries[begin].word;) ++end;
    if (end - begin > 1) use(entries.subspan(begin, end - begin));
  }
}

}  // namespace zolt
