// Memory that a request is granted before it fills it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>

#include "tables/memory.h"

namespace zolt {

// Memory that a request fills bit by bit, on any threads. The limit is checked for many parts at once. What
// hasn't been taken of these counts as used until this object is destroyed, so that no other request gets it.
class ReservedMemory {
 public:
  // A cache leaves the last memory to other requests.
  enum class Purpose { Result, Cache };

  explicit ReservedMemory(Purpose itsPurpose = Purpose::Result) : purpose(itsPurpose) {}
  ~ReservedMemory() { Release(); }
  ReservedMemory(const ReservedMemory&) = delete;
  ReservedMemory& operator=(const ReservedMemory&) = delete;

  // Reserves the memory for all parts that will be taken next. May wait for a moment.
  Status Reserve(const MemoryLimit& limit, std::size_t bytes);
  // Call this before filling a part.
  Status Take(const MemoryLimit& limit, std::size_t bytes);
  // Call this when no thread needs another part for now.
  void Release();

 private:
  Status AddRoom(const MemoryLimit& limit, std::size_t bytes);
  void Add(std::int64_t bytes);

  const Purpose purpose;
  std::mutex lock;
  std::size_t mostAtOnce = std::size_t{32} << 20;  // bytes
  std::size_t taken = 0;                           // bytes
  std::size_t left = 0;                            // reserved, but not taken yet
  int steps = 0;                                   // for which Reserve has waited
  bool isOfGrid = false;
};

}  // namespace zolt
