// Sorts groups, levels or rows by a word in which their keys stand side by side, or begin.
#pragma once

#include <cstdint>
#include <vector>

#include "runtime/process/heap.h"

namespace zolt {

struct WordEntry {
  std::uint64_t word;
  std::uint32_t partition;
  std::uint32_t number;
};
using WordEntries = std::vector<WordEntry, AreaAllocator<WordEntry>>;

// Those with the same word keep their order.
void SortByWord(WordEntries& entries);

}  // namespace zolt
