// Shared cache of the keys that some thread of a scan has already encountered, so that repeated keys are
// dropped early.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "groups/key_set.h"
#include "host/api/interruption.h"
#include "scan/row_reader.h"
#include "tables/memory.h"

namespace zolt {

// Direct-mapped: a key is stored only if its slot is free. Slots are never overwritten, so the cache lines
// stay shared by all processors.
class SharedKeyCache {
 public:
  using Key = ShortKey<1>;

  explicit SharedKeyCache(std::size_t rows)
      : bits(std::clamp(static_cast<int>(std::bit_width(rows / 8)), 12, 21)),
        memory(sizeof(std::uint64_t) << bits) {}

  // Removes cached keys; may leave duplicates. Takes at most one batch of rows.
  std::span<Key> RemoveCached(std::span<Key> keys) {
    if (!IsCleared()) return keys;
    std::uint64_t* slots[SelectedRows::kMost];
    for (std::size_t i = 0; i < keys.size(); ++i) {
      constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
      slots[i] = First() + (keys[i].words[0] * kFactor >> (64 - bits));
      __builtin_prefetch(slots[i]);
    }
    std::size_t count = 0;
    for (std::size_t i = 0; i < keys.size(); ++i) {
      const std::uint64_t key = keys[i].words[0];
      const std::atomic_ref slot(*slots[i]);
      const std::uint64_t known = slot.load(std::memory_order_relaxed);
      if (known == kFree) slot.store(key, std::memory_order_relaxed);
      keys[count].words[0] = key;
      count += known != key || key == kFree;
    }
    return keys.first(count);
  }

 private:
  static constexpr std::uint64_t kFree = ~std::uint64_t{0};  // not a number, and unlikely as a text

  std::uint64_t* First() const { return reinterpret_cast<std::uint64_t*>(memory.data()); }

  // Threads that arrive early clear the cache together.
  bool IsCleared() {
    constexpr std::size_t kPart = std::size_t{1} << 15;
    const std::size_t size = std::size_t{1} << bits, parts = (size + kPart - 1) / kPart;
    if (cleared.load(std::memory_order_acquire) == parts) return true;
    for (std::size_t part; (part = next++) < parts;) {
      if (part == 0) CheckInterruption(memory.size());
      std::fill_n(First() + part * kPart, std::min(kPart, size), kFree);
      ++cleared;
    }
    return cleared == parts;
  }

  const int bits;  // of a slot number
  const RowMemory memory;
  std::atomic<std::size_t> next = 0, cleared = 0;  // parts of the cache
};

}  // namespace zolt
