#include "runtime/process/heap.h"

#include <malloc.h>

#include <cstdlib>
#include <mutex>

namespace zolt {
namespace {

constexpr int kMostAtHand = 256 << 20;  // bytes

// Where another heap takes the place of the usual one, nobody has prepared that yet. Threads that were the
// first to ask it for something, at the same moment, would break it.
[[maybe_unused]] const int isPrepared = malloc_trim(0);

}  // namespace

void KeepMemoryAtHand() {
  constexpr int kLargestPiece = 32 << 20;
  mallopt(M_MMAP_THRESHOLD, kLargestPiece);
  mallopt(M_TRIM_THRESHOLD, kMostAtHand);
}

void GiveBackMemory() { malloc_trim(0); }

void GiveBackPieces(std::size_t count) {
  constexpr std::size_t kWorthIt = 10'000;
  if (count >= kWorthIt) GiveBackMemory();
}

void GiveBackMemoryOfThread() {
  constexpr std::size_t kMuch = std::size_t{128} << 10;  // when it is freed, heaps look at their ends
  static std::mutex lock;
  const std::lock_guard guard(lock);
  mallopt(M_TRIM_THRESHOLD, 0);
  void* const volatile piece = std::malloc(kMuch);
  std::free(piece);
  mallopt(M_TRIM_THRESHOLD, kMostAtHand);
}

}  // namespace zolt
