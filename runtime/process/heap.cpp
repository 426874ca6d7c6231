#include "runtime/process/heap.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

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

constexpr int kMostAtHand = 256 << 20;  // bytes
constexpr int kTopPad = 2 << 20;        // which buffers of a pass use again and again
constexpr std::size_t kHugePage = std::size_t{2} << 20;
// Lists of partitions are seldom longer than a megabyte, but many. Fresh small pages for them would take
// longer than what is done there.
constexpr std::size_t kLongList = std::size_t{64} << 10;  // bytes

// Where another heap takes the place of the usual one, nobody has prepared that yet. Threads that were the
// first to ask it for something, at the same moment, would break it.
[[maybe_unused]] const int isPrepared = malloc_trim(0);

std::size_t InPages(std::size_t bytes) {
  const auto page = static_cast<std::size_t>(getpagesize());
  return (bytes + page - 1) / page * page;
}

using Bytes = std::span<std::byte>;

// Where the next huge page begins, from `begin` on.
std::size_t ToHugePage(const std::byte* begin) {
  return -reinterpret_cast<std::uintptr_t>(begin) % kHugePage;
}
std::byte* PageFrom(std::byte* begin) { return begin + ToHugePage(begin); }
std::byte* PageOf(std::byte* at) { return PageFrom(at + 1) - kHugePage; }

// Null when the system has none.
std::byte* Map(std::size_t bytes) {
  void* const area = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return area == MAP_FAILED ? nullptr : static_cast<std::byte*>(area);
}

// The same, and whole ones.
std::byte* MapHugePages(std::size_t bytes) {
  std::byte* area = Map(bytes);
  if (ToHugePage(area) > 0) {  // which newer systems see to
    munmap(area, bytes);
    std::byte* const larger = Map(bytes + kHugePage);
    if (!larger) return nullptr;
    area = larger + ToHugePage(larger);
    if (larger < area) munmap(larger, ToHugePage(larger));
    munmap(area + bytes, kHugePage - ToHugePage(larger));
  }
  if (area) madvise(area, bytes, MADV_HUGEPAGE);  // a wish: it works without
  return area;
}

// Those that were freed lately. The system clears what it gives, which takes as long as to fill it.
class SpareAreas {
 public:
  void Begin() {
    constexpr std::size_t kPart = 8;  // of the machine's memory
    const std::lock_guard guard(lock);
    most = static_cast<std::size_t>(TotalMemory()) / kPart;
  }

  // Null when none is large enough. What is much too large is divided.
  void* Take(std::size_t bytes) {
    const std::lock_guard guard(lock);
    const auto found = bySize.lower_bound({bytes, nullptr});
    if (found == bySize.end()) return nullptr;
    const auto [size, area] = *found;
    Remove(spare.find(area));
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
      const bool hasRoom = atHand + freed.size() <= most;
      const Bytes joined = Join(freed);
      hasRoom ? Add(joined) : void(whole = AddEdges(joined, freed));
    }
    if (!whole.empty()) munmap(whole.data(), whole.size());
  }
  bool HasRoom(std::size_t bytes) {
    const std::lock_guard guard(lock);
    return atHand + bytes <= most;
  }
  // More than that lies only in edges of pages, where nobody finds room for much.
  double AtHand() {
    const std::lock_guard guard(lock);
    return static_cast<double>(std::min(atHand, most));
  }
  void GiveBack() {
    std::vector<Bytes> whole;
    {
      const std::lock_guard guard(lock);
      const Areas all = std::exchange(spare, {});
      bySize.clear();
      atHand = 0;
      for (const auto& [area, bytes] : all) whole.push_back(AddEdges({area, bytes}, {area, bytes}));
    }
    for (const Bytes pages : whole) {
      if (!pages.empty()) munmap(pages.data(), pages.size());
    }
  }

 private:
  using Areas = std::map<std::byte*, std::size_t>;  // and their sizes

  void Add(Bytes area) {
    if (area.empty()) return;
    spare.emplace(area.data(), area.size());
    bySize.emplace(area.size(), area.data());
    atHand += area.size();
  }
  // All but the whole huge pages that `part` has some of: these are to be given back. Of one that others have
  // a part of the system would get nothing, and they would have slow small ones. It also counts the gaps
  // between areas: once there are too many it neither takes nor gives memory.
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
    atHand -= area->second;
    bySize.erase({area->second, area->first});
    return spare.erase(area);
  }
  // Takes what lies beside an area, so that they become one: many small ones serve whoever wants a large one
  // next.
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

  BriefMutex lock;
  std::size_t most = 0, atHand = 0;  // bytes
  Areas spare;
  std::set<std::pair<std::size_t, std::byte*>> bySize;
  std::map<void*, std::size_t> larger;  // sizes of areas that are in use, where these are more than asked for
};
SpareAreas& Spare() {
  static SpareAreas* const all = new SpareAreas;  // areas may be freed after everything else
  return *all;
}

// Threads that ask the system at the same time wait for each other, also for pages that it clears. So it
// gives much at once, and the next ones find the rest here.
class UntouchedMemory {
 public:
  // Null when the system has none.
  void* Take(std::size_t bytes) {
    constexpr std::size_t kAtOnce = std::size_t{64} << 20;
    bytes = InPages(bytes);
    const std::lock_guard guard(lock);
    if (bytes > rest.size()) {
      const std::size_t whole = (bytes + kHugePage - 1) / kHugePage * kHugePage;
      const std::size_t taken = Spare().HasRoom(kAtOnce) ? std::max(whole, kAtOnce) : whole;
      std::byte* const pages = MapHugePages(taken);
      if (!pages) return nullptr;
      Replace({pages, taken});
    }
    return std::exchange(rest, rest.subspan(bytes)).data();
  }
  void GiveBack() {
    const std::lock_guard guard(lock);
    Replace({});
  }

 private:
  // What is left of a page that others have a part of isn't untouched.
  void Replace(Bytes other) {
    const std::size_t touched = std::min(ToHugePage(rest.data()), rest.size());
    if (touched > 0) Spare().Free(rest.data(), touched);
    if (touched < rest.size()) munmap(rest.data() + touched, rest.size() - touched);
    rest = other;
  }

  BriefMutex lock;
  Bytes rest;
};
UntouchedMemory& Untouched() {
  static UntouchedMemory* const memory = new UntouchedMemory;
  return *memory;
}

thread_local bool hasRoomForPieces = false;

}  // namespace

double MemoryAtHand() { return Spare().AtHand(); }

void* TakeArea(std::size_t bytes) {
  void* const area = Spare().Take(bytes);
  return area ? area : Untouched().Take(bytes);
}

void* TakeLastingArea(std::size_t bytes) {
  return MemoryAtHand() > static_cast<double>(bytes) + kMostAtHand ? TakeArea(bytes)
                                                                   : Untouched().Take(bytes);
}

void UseHugePages(void* memory, std::size_t bytes) {
  const auto page = static_cast<std::size_t>(getpagesize());
  if (bytes < kHugePage || !std::align(page, page, memory, bytes)) return;
  madvise(memory, bytes, MADV_HUGEPAGE);  // a wish: it works without
}

void FreeArea(void* area, std::size_t bytes) { Spare().Free(area, bytes); }

void* TakeListMemory(std::size_t bytes) {
  constexpr std::size_t kAskedFor = std::size_t{512} << 10;  // by those who make such lists
  if (bytes < kLongList) return ::operator new(bytes);
  if (void* const spare = Spare().Take(bytes)) return spare;
  if (bytes < kAskedFor) CheckInterruption(bytes);
  void* const memory = Untouched().Take(bytes);
  return memory ? memory : throw std::bad_alloc();
}

void FreeListMemory(void* memory, std::size_t bytes) {
  bytes < kLongList ? ::operator delete(memory) : FreeArea(memory, bytes);
}

void KeepMemoryAtHand() {
  Spare().Begin();
  constexpr int kLargestPiece = 32 << 20;
  mallopt(M_MMAP_THRESHOLD, kLargestPiece);
  mallopt(M_TOP_PAD, kTopPad);
  mallopt(M_TRIM_THRESHOLD, kMostAtHand);
}

void GiveBackMemory() {
  Untouched().GiveBack();
  Spare().GiveBack();
  malloc_trim(0);
}

void GiveBackPieces(std::size_t count) {
  constexpr std::size_t kWorthIt = 10'000;
  if (count >= kWorthIt) GiveBackMemory();
}

void MakeRoomForPieces() {
  constexpr std::size_t kMany = std::size_t{8} << 20;
  if (std::exchange(hasRoomForPieces, true)) return;
  void* const room = std::malloc(kMany);
  if (room) UseHugePages(room, kMany);
  std::free(room);
}

void GiveBackMemoryOfThread() {
  hasRoomForPieces = false;
  constexpr std::size_t kMuch = std::size_t{128} << 10;  // when it is freed, heaps look at their ends
  static std::mutex lock;
  const std::lock_guard guard(lock);
  mallopt(M_TRIM_THRESHOLD, 0);
  mallopt(M_TOP_PAD, 0);
  void* const volatile piece = std::malloc(kMuch);
  std::free(piece);
  mallopt(M_TOP_PAD, kTopPad);
  mallopt(M_TRIM_THRESHOLD, kMostAtHand);
}

}  // namespace zolt
