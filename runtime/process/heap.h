// Freed memory that the process keeps: requests that follow each other take much and free it soon, and the
// system is slow to give it. Memory limits count it as used.
#pragma once

#include <chrono>
#include <cstddef>
#include <new>
#include <vector>

namespace zolt {

// Large areas of memory, in huge pages where there are some. Null when the system has none.
void* TakeArea(std::size_t bytes);
// Leaves at hand what the next request will want again.
void* TakeLastingArea(std::size_t bytes);
// Also for one that comes from the system itself.
void FreeArea(void* area, std::size_t bytes);

// For other memory that nobody has touched yet: it comes in huge pages, too.
void UseHugePages(void* memory, std::size_t bytes);

// For lists: those of more than a few pages lie in such areas. Throws std::bad_alloc.
void* TakeListMemory(std::size_t bytes);
void FreeListMemory(void* memory, std::size_t bytes);

template <typename Item>
struct AreaAllocator {
  using value_type = Item;

  AreaAllocator() = default;
  template <typename Other>
  AreaAllocator(const AreaAllocator<Other>&) {}

  Item* allocate(std::size_t count) { return static_cast<Item*>(TakeListMemory(count * sizeof(Item))); }
  void deallocate(Item* items, std::size_t count) { FreeListMemory(items, count * sizeof(Item)); }
  friend bool operator==(const AreaAllocator&, const AreaAllocator&) { return true; }
};
template <typename Item>
using AreaVector = std::vector<Item, AreaAllocator<Item>>;

// From now on the process keeps what is freed until somebody gives it back.
void KeepMemoryAtHand();
// For small pieces that this thread will ask for. Its heap would grow by a few pages each time, and make all
// other threads wait that need some from the system.
void MakeRoomForPieces();
void GiveBackMemory();
// To be called after `count` small pieces of memory were freed: the same if they were many.
void GiveBackPieces(std::size_t count);
// What threads have freed last nobody else can give back for them: each does so before it ends, or when it
// has waited for so long.
inline constexpr std::chrono::seconds kLongWait{2};
void GiveBackMemoryOfThread();

}  // namespace zolt
