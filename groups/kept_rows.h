// Rows that wait until somebody works on their partition: the key of each, and its values behind it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "tables/memory.h"

namespace zolt {

class KeptRows {
 public:
  // Lists for some rows of `length` bytes, of which about as many come to each. Their room lies side by side,
  // in huge pages, and goes when all of them have gone.
  static std::vector<KeptRows> Lists(std::size_t count, std::size_t rows, std::size_t length) {
    const std::size_t bytes = (rows / count + 1) * 9 / 8 * length;
    CheckInterruption(count * bytes);
    std::vector<KeptRows> lists(count);
    const RowMemory room(count * bytes);
    for (std::size_t i = 0; room && i < count; ++i) lists[i].Begin(room.Part(i * bytes, bytes));
    return lists;
  }

  // Room for one more row, which stays where it is.
  char* Add(std::size_t length) {
    if (length > left) AddBlock(length);
    char* const row = next;
    __builtin_prefetch(row + kAhead, 1);
    next += length;
    left -= length;
    return row;
  }

  std::size_t Bytes() const {
    std::size_t bytes = BytesInLast();
    for (const Block& block : full) bytes += block.size;
    return bytes;
  }
  // Calls visit(rows, bytes) for one row after the other, or for some that lie side by side.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Block& block : full) visit(RowsIn(block.bytes), block.size);
    visit(RowsIn(last), BytesInLast());
  }

 private:
  static constexpr std::size_t kAhead = 128;  // bytes, of rows that come soon

  struct Block {
    RowMemory bytes;
    std::size_t size;
  };

  static const char* RowsIn(const RowMemory& bytes) { return reinterpret_cast<const char*>(bytes.data()); }
  std::size_t BytesInLast() const { return static_cast<std::size_t>(next - RowsIn(last)); }
  void Begin(RowMemory room) {
    next = reinterpret_cast<char*>(room.data());
    left = room.size();
    last = std::move(room);
  }
  void AddBlock(std::size_t length) {
    constexpr std::size_t kMuch = std::size_t{1} << 20;
    const std::size_t wanted = std::max(length, Bytes());
    if (wanted >= kMuch) CheckInterruption(wanted);
    RowMemory more(wanted);
    if (const std::size_t size = BytesInLast(); size > 0) full.push_back({std::move(last), size});
    Begin(std::move(more));
  }

  std::vector<Block> full;
  RowMemory last;        // block
  char* next = nullptr;  // row there
  std::size_t left = 0;  // bytes behind it
};

}  // namespace zolt
