// A vector that has lost most of its items keeps its memory, and needs as much again to move into less.
#pragma once

#include <cstddef>
#include <vector>

namespace zolt {

// The system takes back what lies there in whole pages. Whoever writes there again gets them anew.
void GiveBackPages(void* memory, std::size_t bytes);

// What lies behind the last item goes, and the others stay where they are.
template <typename Item>
void GiveBackSpareRoom(std::vector<Item>& items) {
  GiveBackPages(items.data() + items.size(), (items.capacity() - items.size()) * sizeof(Item));
}

}  // namespace zolt
