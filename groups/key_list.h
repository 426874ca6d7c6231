// An append-only list of keys in linked chunks, for many millions of keys in many lists.
#pragma once

#include <array>
#include <cstddef>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "groups/list_arena.h"

namespace zolt {

inline constexpr std::size_t kKeysInChunk = 256;  // per list

template <typename Key>
class KeyList {
 public:
  void Add(const Key& key, ListArena& memory) {
    if (next == end) AddChunk(memory);
    *next++ = key;
  }
  // Visits the keys chunk by chunk, the most recent chunk first.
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

  void AddChunk(ListArena& memory) {
    Chunk* const chunk = new (memory.Take(sizeof(Chunk))) Chunk;
    chunk->before = std::exchange(chunks, chunk);
    next = chunk->keys.data();
    end = next + kKeysInChunk;
  }

  Chunk* chunks = nullptr;  // most recent chunk
  Key* next = nullptr;
  Key* end = nullptr;
};

}  // namespace zolt
