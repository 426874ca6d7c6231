// Which keys some worker of a pass has met: whoever meets one of them again needn't keep it.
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

// Each key has one place. If another one has come there first, it isn't remembered: nobody writes to places
// that are taken, so all workers soon have them in their caches.
class MetKeys {
 public:
  using Key = ShortKey<1>;

  explicit MetKeys(std::size_t rows)
      : bits(std::clamp(static_cast<int>(std::bit_width(rows / 8)), 12, 21)),
        memory(sizeof(std::uint64_t) << bits) {}

  // Leaves those that are new, and perhaps others. At most as many as a batch of rows has.
  std::span<Key> DropKnown(std::span<Key> keys) {
    if (!IsCleared()) return keys;
    std::uint64_t* places[SelectedRows::kMost];
    for (std::size_t i = 0; i < keys.size(); ++i) {
      constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
      places[i] = First() + (keys[i].words[0] * kFactor >> (64 - bits));
      __builtin_prefetch(places[i]);
    }
    std::size_t count = 0;
    for (std::size_t i = 0; i < keys.size(); ++i) {
      const std::uint64_t key = keys[i].words[0];
      const std::atomic_ref place(*places[i]);
      const std::uint64_t known = place.load(std::memory_order_relaxed);
      if (known == kFree) place.store(key, std::memory_order_relaxed);
      keys[count].words[0] = key;
      count += known != key || key == kFree;
    }
    return keys.first(count);
  }

 private:
  static constexpr std::uint64_t kFree = ~std::uint64_t{0};  // no number, and hardly a text

  std::uint64_t* First() const { return reinterpret_cast<std::uint64_t*>(memory.data()); }

  // Whoever comes in the beginning helps.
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

  const int bits;  // of a place
  const RowMemory memory;
  std::atomic<std::size_t> next = 0, cleared = 0;  // parts
};

}  // namespace zolt
