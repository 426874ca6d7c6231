// Rows that wait until somebody works on their partition: the key of each, and its values behind it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <utility>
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
    auto more = std::make_unique_for_overwrite<char[]>(wanted);
    if (const std::size_t size = BytesInLast(); size > 0) full.push_back({std::move(last), size});
    last = std::move(more);
    next = last.get();
    left = wanted;
  }

  std::size_t Bytes() const {
    std::size_t bytes = BytesInLast();
    for (const Block& block : full) bytes += block.size;
    return bytes;
  }
  // Calls visit(rows, bytes) for one row after the other, or for some that lie side by side.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Block& block : full) visit(block.bytes.get(), block.size);
    visit(last.get(), BytesInLast());
  }

 private:
  struct Block {
    std::unique_ptr<char[]> bytes;
    std::size_t size;
  };

  std::size_t BytesInLast() const { return static_cast<std::size_t>(next - last.get()); }

  std::vector<Block> full;
  std::unique_ptr<char[]> last;  // block
  char* next = nullptr;          // row there
  std::size_t left = 0;          // bytes behind it
};

}  // namespace zolt
