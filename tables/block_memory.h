// Memory for the administrative data of blocks. Tables with very many partitions need more for it than for
// their rows.
#pragma once

#include <cstddef>

#include "tables/memory.h"

namespace zolt {

// Approximate sizes for one block, in bytes.
inline constexpr std::size_t kBlockRecord = 350;   // the block itself
inline constexpr std::size_t kBlockEntries = 350;  // its entries in lists of blocks and partitions

// Checks the memory limit before lists of `blocks` blocks are made, and also `newBlocks` blocks themselves.
// Ignores what most tables need, so that rows can be deleted when the memory is full.
inline Status CheckBlockMemory(const MemoryLimit& limit, std::size_t blocks, std::size_t newBlocks) {
  constexpr std::size_t kUsual = std::size_t{16} << 20;
  const std::size_t bytes = blocks * kBlockEntries + newBlocks * kBlockRecord;
  return bytes < kUsual ? Status() : limit.CheckMemLimit(static_cast<double>(bytes));
}

}  // namespace zolt
