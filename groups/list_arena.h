// An arena allocator for many lists of one thread; its memory is freed as a whole.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "tables/memory.h"

namespace zolt {

// Allocates areas of increasing size. Larger areas than the maximum would save no time, and the last one is
// usually partly unused.
class ListArena {
 public:
  // Allocates memory.
  void* Take(std::size_t bytes) {
    if (bytes > left) AddArea(bytes);
    left -= bytes;
    return std::exchange(next, next + bytes);
  }

  std::size_t usualList = 0;  // typical number of items, if known

 private:
  static constexpr std::size_t kFirstArea = std::size_t{4} << 10, kLargestArea = std::size_t{256} << 10;

  void AddArea(std::size_t needed) {
    const std::size_t grown = areas.empty() ? kFirstArea : std::min(2 * areas.back().size(), kLargestArea);
    const std::size_t bytes = std::max(grown, needed);
    CheckInterruption(bytes);
    next = areas.emplace_back(bytes).data();
    left = bytes;
  }

  std::vector<RowMemory> areas;
  std::byte* next = nullptr;
  std::size_t left = 0;
};

}  // namespace zolt
