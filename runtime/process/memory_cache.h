// Caches freed memory in the process, since successive requests allocate and free much memory, and getting it
// from the system is slow. Memory limits count cached memory as used.
#pragma once

#include <chrono>
#include <cstddef>
#include <new>
#include <vector>

namespace zolt {

// Allocates a large area, in huge pages if available. Returns null if the system has no memory.
void* AllocateLargeArea(std::size_t bytes);
// The same for long-lived memory: doesn't use areas that the next request will need.
void* AllocateLongLivedArea(std::size_t bytes);
// Also accepts areas that were allocated directly from the system.
void FreeArea(void* area, std::size_t bytes);

// Requests huge pages for other memory that hasn't been accessed yet.
void UseHugePages(void* memory, std::size_t bytes);

// For lists: uses such areas if the list is longer than a few pages. Throws std::bad_alloc.
void* AllocateListMemory(std::size_t bytes);
void FreeListMemory(void* memory, std::size_t bytes);

template <typename Item>
struct AreaAllocator {
  using value_type = Item;

  AreaAllocator() = default;
  template <typename Other>
  AreaAllocator(const AreaAllocator<Other>&) {}

  Item* allocate(std::size_t count) { return static_cast<Item*>(AllocateListMemory(count * sizeof(Item))); }
  void deallocate(Item* items, std::size_t count) { FreeListMemory(items, count * sizeof(Item)); }
  friend bool operator==(const AreaAllocator&, const AreaAllocator&) { return true; }
};
template <typename Item>
using AreaVector = std::vector<Item, AreaAllocator<Item>>;

// From now on caches freed memory until it is explicitly returned to the system.
void CacheFreedMemory();
// Prepares the heap of this thread for many small allocations. Otherwise it would grow by a few pages at a
// time, and block all other threads that request memory from the system.
void PrepareSmallAllocations();
void ReleaseCachedMemory();
// Call this after freeing `count` small blocks: returns memory to the system if there were many.
void ReleaseIfManyFreed(std::size_t count);
// No other thread can return the memory that a thread has freed last. So each thread calls this before it
// ends, and after being idle for so long.
inline constexpr std::chrono::seconds kLongWait{2};
void ReleaseMemoryOfThread();

}  // namespace zolt
