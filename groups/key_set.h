// A set of keys of a few words each, for counting distinct values among many millions. Open addressing with
// linear probing.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/interruption.h"
#include "runtime/util/free_memory.h"
#include "runtime/util/numbering.h"

namespace zolt {

template <std::size_t kWords>
struct ShortKey {
  std::array<std::uint64_t, kWords> words;

  bool operator==(const ShortKey& other) const {
    std::uint64_t difference = 0;  // avoids a branch per word
    for (std::size_t i = 0; i < kWords; ++i) difference |= words[i] ^ other.words[i];
    return difference == 0;
  }
};

template <typename Key>
class KeySet {
 public:
  std::size_t Size() const { return size; }

  void Add(std::span<const Key> keys) {
    if (keys.empty()) return;
    if (size == 0) Begin(keys.front());
    for (const Key& key : keys) {
      Key& place = FindSlot(key);
      if (place == key) continue;
      place = key;
      if (++size * 2 > slots.size()) Grow();
    }
  }
  // Removes all keys. Keeps the memory unless the table was almost empty.
  void Clear() {
    if (size * 16 < slots.size()) FreeMemory(slots);
    size = 0;
  }
  // Branch-free, since free slots are unpredictable.
  std::vector<Key> Keys() const {
    std::vector<Key> keys;
    CheckCapacity(keys, size);
    keys.resize(size, free);
    std::size_t count = 1;
    for (std::size_t i = 0; count < size; ++i) {
      keys[count] = slots[i];
      count += !(slots[i] == free);
    }
    return keys;
  }

 private:
  static constexpr std::size_t kInitialSlots = 1024;  // all sizes are powers of two

  void Begin(const Key& first) {
    free = first;
    size = 1;
    slots.assign(std::max(slots.size(), kInitialSlots), free);
  }
  // The slot that contains the key, or the free one where it belongs.
  Key& FindSlot(const Key& key) {
    std::uint64_t hash = 0;
    for (const std::uint64_t word : key.words) hash = Numbering::Mix(hash ^ word);
    const std::size_t mask = slots.size() - 1;
    std::size_t place = hash & mask;
    while (!(slots[place] == key) && !(slots[place] == free)) place = (place + 1) & mask;
    return slots[place];
  }
  void Grow() {
    CheckCapacity(slots, 2 * slots.size());
    std::vector<Key> before(4 * slots.size(), free);
    before.swap(slots);
    for (const Key& key : before) {
      if (!(key == free)) FindSlot(key) = key;
    }
  }

  Key free{};  // marks free slots; the first key is always in the set
  std::size_t size = 0;
  std::vector<Key> slots;
};

}  // namespace zolt
