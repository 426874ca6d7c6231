// Vectors keep their capacity when most of their items are removed, and shrinking them would temporarily need
// additional memory.
#pragma once

#include <cstddef>
#include <vector>

namespace zolt {

// Returns the whole pages in this range to the system. They are allocated again when they are written.
void ReleasePages(void* memory, std::size_t bytes);

// Returns the unused capacity; the items keep their addresses.
template <typename Item>
void ReleaseUnusedCapacity(std::vector<Item>& items) {
  ReleasePages(items.data() + items.size(), (items.capacity() - items.size()) * sizeof(Item));
}

}  // namespace zolt
