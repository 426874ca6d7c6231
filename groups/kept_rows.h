// Rows that wait until somebody works on their partition: the key of each, and its values behind it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

#include "host/api/interruption.h"

namespace zolt {

class KeptRows {
 public:
  // Room for one more row, which stays where it is.
  char* Add(std::size_t length) {
    if (length > left) Reserve(length);
    char* const row = next;
    next += length;
    left -= length;
    return row;
  }
  void Reserve(std::size_t bytes) {
    constexpr std::size_t kMuch = std::size_t{1} << 20;
    const std::size_t wanted = std::max(bytes, Bytes());
    if (wanted >= kMuch) CheckInterruption(wanted);
    if (!blocks.empty()) blocks.back().size -= left;
    blocks.push_back({std::make_unique_for_overwrite<char[]>(wanted), wanted});
    next = blocks.back().bytes.get();
    left = wanted;
  }

  std::size_t Bytes() const {
    std::size_t bytes = 0;
    for (const Block& block : blocks) bytes += block.size;
    return bytes - left;
  }
  // Calls visit(rows, bytes) for one row after the other, or for some that lie side by side.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Block& block : blocks) {
      const char* const rows = block.bytes.get();
      visit(rows, &block == &blocks.back() ? static_cast<std::size_t>(next - rows) : block.size);
    }
  }

 private:
  struct Block {
    std::unique_ptr<char[]> bytes;
    std::size_t size;
  };

  char* next = nullptr;  // in the last block
  std::size_t left = 0;  // there
  std::vector<Block> blocks;
};

}  // namespace zolt
