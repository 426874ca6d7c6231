// Keys that wait until somebody asks for them, many millions in many lists.
#pragma once

#include <array>
#include <cstddef>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "groups/list_room.h"

namespace zolt {

inline constexpr std::size_t kKeysInChunk = 256;  // of a list

template <typename Key>
class KeyList {
 public:
  void Add(const Key& key, ListRoom& room) {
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

  void AddChunk(ListRoom& room) {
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
