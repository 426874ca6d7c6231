// A set of keys that take a few words each. It tells how many different ones there are among many millions. A
// hash table with open addressing and linear probing.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/interruption.h"
#include "runtime/util/free_room.h"
#include "runtime/util/numbering.h"

namespace zolt {

template <std::size_t kWords>
struct ShortKey {
  std::array<std::uint64_t, kWords> words;

  bool operator==(const ShortKey& other) const {
    std::uint64_t difference = 0;  // one branch for all words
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
      Key& place = PlaceOf(key);
      if (place == key) continue;
      place = key;
      if (++size * 2 > places.size()) Grow();
    }
  }
  // Forgets its keys. Its room stays for others, unless they would leave most of it free.
  void Clear() {
    if (size * 16 < places.size()) FreeRoom(places);
    size = 0;
  }
  // Nobody can foresee which places are free, so there is no branch for it.
  std::vector<Key> Keys() const {
    std::vector<Key> keys;
    AskForRoom(keys, size);
    keys.resize(size, free);
    std::size_t count = 1;
    for (std::size_t i = 0; count < size; ++i) {
      keys[count] = places[i];
      count += !(places[i] == free);
    }
    return keys;
  }

 private:
  static constexpr std::size_t kFirstPlaces = 1024;  // a power of two, as always

  void Begin(const Key& first) {
    free = first;
    size = 1;
    places.assign(std::max(places.size(), kFirstPlaces), free);
  }
  // Where the key is or could be.
  Key& PlaceOf(const Key& key) {
    std::uint64_t hash = 0;
    for (const std::uint64_t word : key.words) hash = Numbering::Mix(hash ^ word);
    const std::size_t mask = places.size() - 1;
    std::size_t place = hash & mask;
    while (!(places[place] == key) && !(places[place] == free)) place = (place + 1) & mask;
    return places[place];
  }
  void Grow() {
    AskForRoom(places, 2 * places.size());
    std::vector<Key> before(4 * places.size(), free);
    before.swap(places);
    for (const Key& key : before) {
      if (!(key == free)) PlaceOf(key) = key;
    }
  }

  Key free{};  // the first key: free places show what is in the set anyway
  std::size_t size = 0;
  std::vector<Key> places;
};

}  // namespace zolt
