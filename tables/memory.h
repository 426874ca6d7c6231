// Memory for rows, and the question whether the machine has room for more of them.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "host/api/status.h"

namespace zolt {

// Uninitialised memory. Large areas come from the system in huge pages and go back to it at once.
class RowMemory {
 public:
  RowMemory() = default;
  explicit RowMemory(std::size_t bytes);  // throws std::bad_alloc

  std::byte* data() const { return memory.get(); }
  std::size_t size() const { return memory ? memory.get_deleter().bytes : 0; }
  explicit operator bool() const { return memory != nullptr; }

 private:
  struct Release {
    std::size_t bytes;
    void operator()(std::byte* address) const;
  };
  std::unique_ptr<std::byte, Release> memory{nullptr, Release{0}};
};

// To be called after `count` small pieces of memory were freed. If they were many, the system gets them back:
// otherwise the process would keep them, and memory limits would count them as used.
void GiveBackPieces(std::size_t count);

// Admits more rows as long as the machine stays below a part of its memory and the process below a size of
// its own. Nothing is reserved: two threads that ask at once may both be admitted.
struct MemoryLimit {
  double percent = 75;      // of the machine's memory; 0 and from 100 on no limit
  double virtualBytes = 0;  // of the process; 0 is no limit

  // ZOLT_E_MEMORY_LIMIT when `bytes` more would pass a limit.
  Status CheckMemLimit(double bytes) const;
};

}  // namespace zolt
