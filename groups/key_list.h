// Keys that wait until somebody asks for them, many millions in many lists.
#pragma once

#include <array>
#include <cstddef>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "tables/memory.h"

namespace zolt {

// Memory for the lists of one thread, which goes back as a whole. Keys come to many lists in turn, so the
// areas are as large as huge pages need them.
class KeyRoom {
 public:
  void* Take(std::size_t bytes) {
    if (bytes > left) {
      if (!areas.empty()) CheckInterruption(kArea);  // few keys need no leave
      next = areas.emplace_back(kArea).data();
      left = kArea;
    }
    left -= bytes;
    return std::exchange(next, next + bytes);
  }

 private:
  static constexpr std::size_t kArea = std::size_t{4} << 20;  // bytes, much more than anybody takes at once

  std::vector<RowMemory> areas;
  std::byte* next = nullptr;
  std::size_t left = 0;
};

inline constexpr std::size_t kKeysInChunk = 256;  // of a list

template <typename Key>
class KeyList {
 public:
  void Add(const Key& key, KeyRoom& room) {
    if (next == end) AddChunk(room);
    *next++ = key;
  }
  // Visits them in chunks, the last ones first.
  template <typename Visit>
  void ForEach(Visit visit) const {
    const Key* last = next;
    for (const Chunk* chunk = chunks; chunk; chunk = chunk->before) {
      visit(std::span(chunk->keys.data(), last));
      if (chunk->before) last = chunk->before->keys.data() + kKeysInChunk;
    }
  }

 private:
  struct Chunk {
    Chunk* before;
    std::array<Key, kKeysInChunk> keys;
  };

  void AddChunk(KeyRoom& room) {
    Chunk* const chunk = new (room.Take(sizeof(Chunk))) Chunk;
    chunk->before = std::exchange(chunks, chunk);
    next = chunk->keys.data();
    end = next + kKeysInChunk;
  }

  Chunk* chunks = nullptr;  // the last one
  Key* next = nullptr;
  Key* end = nullptr;
};

}  // namespace zolt
