// Rows of a partition that are buffered until a thread processes them: each consists of its key and its
// values.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "tables/active_requests.h"
#include "tables/memory.h"

namespace zolt {

class BufferedRows {
 public:
  // Creates `count` buffers for `rows` rows of `length` bytes, distributed about evenly. Their first blocks
  // share one allocation of huge pages, which is freed with the last of them.
  static std::vector<BufferedRows> CreateMany(std::size_t count, std::size_t rows, std::size_t length) {
    const std::size_t bytes = (rows / count + 1) * 9 / 8 * length;
    CheckInterruption(count * bytes);
    std::vector<BufferedRows> lists(count);
    const RowMemory memory(count * bytes);
    for (std::size_t i = 0; memory && i < count; ++i) lists[i].Begin(memory.Part(i * bytes, bytes));
    return lists;
  }

  // Allocates one more row; its address is stable.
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
  // Calls visit(rows, bytes) for each block of consecutive rows.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Block& block : full) visit(RowsIn(block.bytes), block.size);
    visit(RowsIn(last), BytesInLast());
  }

 private:
  static constexpr std::size_t kAhead = 128;  // prefetch distance in bytes

  // Memory that is full of rows.
  struct Block {
    RowMemory bytes;
    std::size_t size;
  };

  static const char* RowsIn(const RowMemory& bytes) { return reinterpret_cast<const char*>(bytes.data()); }
  std::size_t BytesInLast() const { return static_cast<std::size_t>(next - RowsIn(last)); }
  void Begin(RowMemory memory) {
    next = reinterpret_cast<char*>(memory.data());
    left = memory.size();
    last = std::move(memory);
  }
  void AddBlock(std::size_t length) {
    constexpr std::size_t kMuch = std::size_t{1} << 20;
    // The limit has a reserve for smaller blocks, which suffices for so many threads of all requests.
    constexpr std::size_t kFewThreads = 16;
    const std::size_t wanted = std::max(length, Bytes());
    if (wanted >= kMuch || activeRequests.threads > kFewThreads) CheckInterruption(wanted);
    RowMemory more(wanted);
    if (const std::size_t size = BytesInLast(); size > 0) full.push_back({std::move(last), size});
    Begin(std::move(more));
  }

  std::vector<Block> full;
  RowMemory last;        // current block
  char* next = nullptr;  // next free row in it
  std::size_t left = 0;  // free bytes in it
};

}  // namespace zolt
