// Memory that a request is granted before it fills it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>

#include "tables/memory.h"

namespace zolt {

// Memory that the threads of a request need bit by bit. The limit is checked for many parts at once, and what
// hasn't been taken of that counts as used by this request.
class ReservedMemory {
 public:
  ReservedMemory() = default;
  ~ReservedMemory() { Release(); }
  ReservedMemory(const ReservedMemory&) = delete;
  ReservedMemory& operator=(const ReservedMemory&) = delete;

  // Returns whether the caller may allocate and fill another part. All calls have the same limit.
  // Thread-safe.
  bool Take(const MemoryLimit& limit, std::size_t bytes);
  // Call this when no thread needs another part for now.
  void Release();

 private:
  void Add(std::int64_t bytes);

  std::mutex lock;
  std::size_t taken = 0;  // bytes
  std::int64_t left = 0;  // reserved
  bool isOfGrid = false;
};

}  // namespace zolt
