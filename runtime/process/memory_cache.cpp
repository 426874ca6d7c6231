#include "runtime/process/memory_cache.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <utility>

#include "host/api/interruption.h"
#include "runtime/process/machine_memory.h"
#include "runtime/util/spin.h"

namespace zolt {
namespace {

constexpr int kMaxCached = 256 << 20;  // in bytes
constexpr int kTopPad = 2 << 20;       // for buffers that passes allocate repeatedly
constexpr std::size_t kHugePage = std::size_t{2} << 20;
// Lists of partitions are rarely longer than a megabyte, but numerous. Zeroing new small pages would take
// longer than the work on them.
constexpr std::size_t kLongList = std::size_t{64} << 10;  // in bytes

// Initializes a replacement allocator, which may be linked instead of malloc. Otherwise several threads could
// make the first request at the same moment and corrupt its heap.
[[maybe_unused]] const int isPrepared = malloc_trim(0);

std::size_t InPages(std::size_t bytes) {
  const auto page = static_cast<std::size_t>(getpagesize());
  return (bytes + page - 1) / page * page;
}

using Bytes = std::span<std::byte>;

// The distance to the next huge page boundary from `begin` on.
std::size_t ToHugePage(const std::byte* begin) {
  return -reinterpret_cast<std::uintptr_t>(begin) % kHugePage;
}
std::byte* PageFrom(std::byte* begin) { return begin + ToHugePage(begin); }
std::byte* PageOf(std::byte* at) { return PageFrom(at + 1) - kHugePage; }

// Returns null if the system has no memory.
std::byte* Map(std::size_t bytes) {
  void* const area = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return area == MAP_FAILED ? nullptr : static_cast<std::byte*>(area);
}

// The same, aligned to huge pages.
std::byte* MapHugePages(std::size_t bytes) {
  std::byte* area = Map(bytes);
  if (ToHugePage(area) > 0) {  // newer kernels align large areas themselves
    munmap(area, bytes);
    std::byte* const larger = Map(bytes + kHugePage);
    if (!larger) return nullptr;
    area = larger + ToHugePage(larger);
    if (larger < area) munmap(larger, ToHugePage(larger));
    munmap(area + bytes, kHugePage - ToHugePage(larger));
  }
  if (area) madvise(area, bytes, MADV_HUGEPAGE);  // optional; works without huge pages, too
  return area;
}

// Cache of recently freed areas. The kernel zeroes new memory, which takes as long as filling it.
class AreaCache {
 public:
  void Begin() {
    constexpr std::size_t kPart = 8;  // of the machine's memory
    const std::lock_guard guard(lock);
    most = static_cast<std::size_t>(TotalMemory()) / kPart;
  }

  // Returns null if no area is large enough. Splits areas that are much too large.
  void* Take(std::size_t bytes, bool isGranted = true) {
    const std::lock_guard guard(lock);
    const auto found = bySize.lower_bound({bytes, nullptr});
    if (found == bySize.end()) return nullptr;
    const auto [size, area] = *found;
    Remove(spare.find(area));
    if (isGranted) reusedBytes += bytes;
    const std::size_t used = InPages(bytes);
    if (size > used + bytes / 4) {
      Add({area + used, size - used});
    } else if (size > used) {
      larger.emplace(area, size);
    }
    return area;
  }
  void Free(void* area, std::size_t bytes) {
    Bytes whole;
    {
      const std::lock_guard guard(lock);
      const auto known = larger.extract(area);
      const Bytes freed{static_cast<std::byte*>(area), known ? known.mapped() : InPages(bytes)};
      const bool hasRoom = cachedBytes + freed.size() <= most;
      const Bytes joined = Join(freed);
      hasRoom ? Add(joined) : void(whole = AddEdges(joined, freed));
      returnedBytes += whole.size();
    }
    if (!whole.empty()) munmap(whole.data(), whole.size());
  }
  bool HasRoom(std::size_t bytes) {
    const std::lock_guard guard(lock);
    return cachedBytes + bytes <= most;
  }
  // Cached bytes beyond the limit are fragments at page boundaries, which hardly any request can use.
  double CachedBytes() {
    const std::lock_guard guard(lock);
    return static_cast<double>(std::min(cachedBytes, most));
  }
  double ReusedBytes() {
    const std::lock_guard guard(lock);
    return static_cast<double>(reusedBytes);
  }
  double ReturnedBytes() {
    const std::lock_guard guard(lock);
    return static_cast<double>(returnedBytes);
  }
  void ReleaseUnused() {
    std::vector<Bytes> whole;
    {
      const std::lock_guard guard(lock);
      const Areas all = std::exchange(spare, {});
      bySize.clear();
      cachedBytes = 0;
      for (const auto& [area, bytes] : all) whole.push_back(AddEdges({area, bytes}, {area, bytes}));
    }
    for (const Bytes pages : whole) {
      if (!pages.empty()) munmap(pages.data(), pages.size());
    }
  }

 private:
  using Areas = std::map<std::byte*, std::size_t>;  // with their sizes

  void Add(Bytes area) {
    if (area.empty()) return;
    spare.emplace(area.data(), area.size());
    bySize.emplace(area.size(), area.data());
    cachedBytes += area.size();
  }
  // Keeps everything except the whole huge pages that `part` overlaps, which are returned to the system.
  // Returning only a part of a huge page would free nothing and replace it by slow small pages. Also counts
  // the gaps between areas: if there are too many, the cache stops exchanging memory with the system.
  Bytes AddEdges(Bytes area, Bytes part) {
    std::byte* const areaEnd = area.data() + area.size();
    std::byte* const begin = std::max(PageFrom(area.data()), PageOf(part.data()));
    std::byte* const end = std::min(PageOf(areaEnd), PageFrom(part.data() + part.size()));
    if (begin >= end) return Add(area), Bytes();
    Add({area.data(), begin});
    Add({end, areaEnd});
    return {begin, end};
  }
  Areas::iterator Remove(Areas::iterator area) {
    cachedBytes -= area->second;
    bySize.erase({area->second, area->first});
    return spare.erase(area);
  }
  // Merges an area with adjacent free ones, so that many small areas can serve a later request for a large
  // one.
  Bytes Join(Bytes area) {
    auto next = spare.lower_bound(area.data());
    if (next != spare.end() && area.data() + area.size() == next->first) {
      area = {area.data(), area.size() + next->second};
      next = Remove(next);
    }
    if (next != spare.begin() && std::prev(next)->first + std::prev(next)->second == area.data()) {
      const auto before = std::prev(next);
      area = {before->first, before->second + area.size()};
      Remove(before);
    }
    return area;
  }

  SpinMutex lock;
  std::size_t most = 0, cachedBytes = 0, reusedBytes = 0, returnedBytes = 0;  // in bytes
  Areas spare;
  std::set<std::pair<std::size_t, std::byte*>> bySize;
  std::map<void*, std::size_t> larger;  // actual sizes of areas in use that are larger than requested
};
AreaCache& CachedAreas() {
  // Never destroyed, since areas may be freed after all other objects.
  static AreaCache* const all = new AreaCache;
  return *all;
}

// Threads that request memory from the kernel at the same time block each other, also while it zeroes pages.
// So memory is requested in large blocks, which later requests share.
class UntouchedMemory {
 public:
  // Returns null if the system has no memory.
  void* Take(std::size_t bytes) {
    // Several areas share huge pages, also in small containers. Untouched memory costs nothing.
    constexpr std::size_t kAtOnce = std::size_t{64} << 20, kAtLeast = std::size_t{16} << 20;
    bytes = InPages(bytes);
    const std::lock_guard guard(lock);
    if (bytes > rest.size()) {
      const std::size_t whole = (bytes + kHugePage - 1) / kHugePage * kHugePage;
      const std::size_t taken = std::max(whole, CachedAreas().HasRoom(kAtOnce) ? kAtOnce : kAtLeast);
      std::byte* const pages = MapHugePages(taken);
      if (!pages) return nullptr;
      Replace({pages, taken});
    }
    return std::exchange(rest, rest.subspan(bytes)).data();
  }
  void ReleaseUnused() {
    const std::lock_guard guard(lock);
    Replace({});
  }

 private:
  // The rest of a partly used page isn't untouched.
  void Replace(Bytes other) {
    const std::size_t touched = std::min(ToHugePage(rest.data()), rest.size());
    if (touched > 0) CachedAreas().Free(rest.data(), touched);
    if (touched < rest.size()) munmap(rest.data() + touched, rest.size() - touched);
    rest = other;
  }

  SpinMutex lock;
  Bytes rest;
};
UntouchedMemory& Untouched() {
  static UntouchedMemory* const memory = new UntouchedMemory;
  return *memory;
}

std::atomic<int> mostFreeInHeap = kMaxCached;  // bytes that the heap of each thread retains

thread_local bool hasPreparedHeap = false;

}  // namespace

double CachedMemory() { return CachedAreas().CachedBytes(); }
double ReusedMemory() { return CachedAreas().ReusedBytes(); }
double ReturnedMemory() { return CachedAreas().ReturnedBytes(); }

void* AllocateLargeArea(std::size_t bytes) {
  void* const area = CachedAreas().Take(bytes);
  return area ? area : Untouched().Take(bytes);
}

void* AllocateLongLivedArea(std::size_t bytes) {
  return CachedMemory() > static_cast<double>(bytes) + kMaxCached ? AllocateLargeArea(bytes)
                                                                  : Untouched().Take(bytes);
}

void UseHugePages(void* memory, std::size_t bytes) {
  const auto page = static_cast<std::size_t>(getpagesize());
  if (bytes < kHugePage || !std::align(page, page, memory, bytes)) return;
  madvise(memory, bytes, MADV_HUGEPAGE);  // optional; works without huge pages, too
}

void FreeArea(void* area, std::size_t bytes) { CachedAreas().Free(area, bytes); }

void* AllocateListMemory(std::size_t bytes) {
  // The size from which callers of lists check the memory limit.
  constexpr std::size_t kChecked = std::size_t{512} << 10;
  constexpr std::size_t kGranted = std::size_t{1} << 20;  // smaller amounts don't count towards the limit
  if (bytes < kLongList) return ::operator new(bytes);
  if (void* const spare = CachedAreas().Take(bytes, bytes >= kGranted)) return spare;
  if (bytes < kChecked) CheckInterruption(bytes);
  void* const memory = Untouched().Take(bytes);
  return memory ? memory : throw std::bad_alloc();
}

void FreeListMemory(void* memory, std::size_t bytes) {
  bytes < kLongList ? ::operator delete(memory) : FreeArea(memory, bytes);
}

void CacheFreedMemory() {
  CachedAreas().Begin();
  constexpr int kLargestChunk = 32 << 20;
  constexpr double kPart = 64;  // of the machine's memory
  mostFreeInHeap = static_cast<int>(std::min<double>(kMaxCached, TotalMemory() / kPart));
  mallopt(M_MMAP_THRESHOLD, kLargestChunk);
  mallopt(M_TOP_PAD, kTopPad);
  mallopt(M_TRIM_THRESHOLD, mostFreeInHeap);
}

void ReleaseCachedMemory() {
  Untouched().ReleaseUnused();
  CachedAreas().ReleaseUnused();
  malloc_trim(0);
}

void ReleaseIfManyFreed(std::size_t count) {
  constexpr std::size_t kWorthIt = 10'000;
  if (count >= kWorthIt) ReleaseCachedMemory();
}

void PrepareSmallAllocations() {
  constexpr int kMany = 8 << 20;
  // A smaller heap would return this memory at once, and huge pages would fill a small container.
  if (std::exchange(hasPreparedHeap, true) || mostFreeInHeap < kMany) return;
  void* const buffer = std::malloc(kMany);
  if (buffer) UseHugePages(buffer, kMany);
  std::free(buffer);
}

void ReleaseMemoryOfThread() {
  hasPreparedHeap = false;
  // When a block of this size is freed, allocators trim their heap.
  constexpr std::size_t kMuch = std::size_t{128} << 10;
  static std::mutex lock;
  const std::lock_guard guard(lock);
  mallopt(M_TRIM_THRESHOLD, 0);
  mallopt(M_TOP_PAD, 0);
  void* const volatile chunk = std::malloc(kMuch);
  std::free(chunk);
  mallopt(M_TOP_PAD, kTopPad);
  mallopt(M_TRIM_THRESHOLD, mostFreeInHeap);
}

}  // namespace zolt
