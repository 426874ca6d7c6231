#include "tables/columns/computed.h"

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

std::shared_ptr<const ComputedValues> ComputedColumns::Latest() const {
  const std::lock_guard guard(lock);
  return latest;
}

void ComputedColumns::Keep(std::shared_ptr<const ComputedValues> values) const {
  const std::lock_guard guard(lock);
  latest.swap(values);
}

}  // namespace zolt
