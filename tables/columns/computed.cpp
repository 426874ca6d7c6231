#include "tables/columns/computed.h"

#include <algorithm>
#include <utility>

namespace zolt {

char* ComputedValues::Of(const std::shared_ptr<const FileBlock>& block) const {
  const auto found = blocks.find(block);
  return found == blocks.end() ? nullptr : reinterpret_cast<char*>(found->second->data());
}

void ComputedValues::Add(const std::shared_ptr<const FileBlock>& block) {
  const std::size_t bytes = static_cast<std::size_t>(block->rows) * rowLength;
  blocks.emplace(block, std::make_shared<const RowMemory>(bytes));
  storedBytes += bytes;
}

bool ComputedValues::Share(const std::shared_ptr<const FileBlock>& block, const ComputedValues& other) {
  const auto found = other.blocks.find(block);
  if (found == other.blocks.end()) return false;
  blocks.insert(*found);
  storedBytes += found->second->size();
  return true;
}

void ComputedColumns::StartRows(const RowBatch& rows, char* values) const {
  const std::size_t bytes = rows.count * start.size();
  for (std::size_t done = start.copy(values, start.size()); done < bytes; done *= 2) {
    std::copy_n(values, std::min(done, bytes - done), values + done);
  }
  for (std::size_t i = 0; i < rows.count && rows.computedLength > 0; ++i) {
    std::copy_n(rows.computed + i * rows.computedLength, rows.computedLength, values + i * start.size());
  }
}

std::shared_ptr<const ComputedValues> ComputedColumns::Latest() const {
  const std::lock_guard guard(lock);
  return latest;
}

void ComputedColumns::Keep(std::shared_ptr<const ComputedValues> values) const {
  const std::lock_guard guard(lock);
  latest.swap(values);
}

}  // namespace zolt
