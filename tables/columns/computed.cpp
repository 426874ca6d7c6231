/*
 * Keeps computed values per block, keyed by the identity of the block's row memory, and prepares
 * rows for the program that computes them. Add takes over what an older object has for the same
 * memory and returns how many rows are done, so that only later rows need computing.
 * ComputedColumns holds the latest result under a lock.
 */
#include "tables/columns/computed.h"

#include <algorithm>
#include <utility>

namespace zolt {

char* ComputedValues::Of(const std::shared_ptr<const FileBlock>& block) const {
  const auto found = blocks.find(block->stored.Identity());
  return found == blocks.end() ? nullptr : reinterpret_cast<char*>(found->second.memory.data());
}

// The entry may cover more rows than this block, because a longer block can share the same memory.
std::int64_t ComputedValues::RowsOf(const FileBlock& block) const {
  const auto found = blocks.find(block.stored.Identity());
  return found == blocks.end() ? 0 : std::min(found->second.rows, block.rows);
}

// RowsOf counts all rows of the block from here on, so the caller must fill those after the
// returned count.
std::int64_t ComputedValues::Add(const std::shared_ptr<const FileBlock>& block, const ComputedValues* other) {
  const auto bytes = static_cast<std::size_t>(block->rows) * rowLength;
  const auto known = other ? other->blocks.find(block->stored.Identity()) : blocks.end();
  if (other && known != other->blocks.end()) {
    const auto& [memory, rowsThere] = known->second;
    const bool hasAll = rowsThere >= block->rows;
    // Missing rows are written behind the existing ones, which requires claiming that range. If
    // this fails, new memory is used and all rows are computed again.
    if (hasAll || memory.Take(static_cast<std::size_t>(rowsThere) * rowLength, bytes)) {
      Store(*block, {memory, std::max(rowsThere, block->rows)});
      return std::min(rowsThere, block->rows);
    }
  }
  // Reserves memory for rows that may be appended to the block.
  constexpr std::size_t kMostRoom = std::size_t{64} << 20;
  // The block must have rows here, or this divides by zero. If 64000 stored bytes hold rows of 100
  // bytes, there is room for 640 rows of values.
  const std::size_t bytesPerRow = block->bytes / static_cast<std::size_t>(block->rows);
  const std::size_t room = block->compressed ? 0 : block->stored.size() / bytesPerRow * rowLength;
  RowMemory memory(room <= kMostRoom ? std::max(room, bytes) : bytes);
  (void)memory.Take(0, bytes);  // no other thread uses it yet
  Store(*block, {std::move(memory), block->rows});
  return 0;
}

void ComputedValues::Store(const FileBlock& block, Values values) {
  blocks.insert_or_assign(block.stored.Identity(), std::move(values));
  storedBytes += static_cast<std::size_t>(block.rows) * rowLength;
}

void ComputedColumns::InitializeRows(const RowBatch& rows, char* values) const {
  const std::size_t bytes = rows.count * start.size();
  // Doubles the filled part each time: for 5 rows of 24 bytes it grows from 24 to 48, 96 and 120
  // bytes.
  for (std::size_t done = start.copy(values, start.size()); done < bytes; done *= 2) {
    std::copy_n(values, std::min(done, bytes - done), values + done);
  }
  // Must follow the filling, which would overwrite the table's values at the beginning of each
  // row.
  for (std::size_t i = 0; i < rows.count && rows.computedLength > 0; ++i) {
    std::copy_n(rows.computed + i * rows.computedLength, rows.computedLength, values + i * start.size());
  }
}

std::shared_ptr<const ComputedValues> ComputedColumns::CachedValues() const {
  const std::lock_guard guard(lock);
  return latest;
}

void ComputedColumns::Store(std::shared_ptr<const ComputedValues> values) const {
  const std::lock_guard guard(lock);
  // The previous values move into the parameter, so they are released after the lock.
  latest.swap(values);
}

}  // namespace zolt
