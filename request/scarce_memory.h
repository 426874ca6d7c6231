// What requests do if they need more memory than there is at the same time: the first one waits until others
// have ended, and these fail if they need more. Otherwise each would take a part, and all would fail.
#pragma once

#include <atomic>
#include <cstddef>

#include "request/instance.h"
#include "tables/memory.h"

namespace zolt {

// The memory that the threads of a request allocate.
class ScarceMemory {
 public:
  ScarceMemory(InstanceState& instance, const MemoryLimit& itsLimit);
  ~ScarceMemory();
  ScarceMemory(const ScarceMemory&) = delete;
  ScarceMemory& operator=(const ScarceMemory&) = delete;

  // Checks the limit, and may wait for other requests. Called by any thread.
  Status Check(std::size_t bytes);

 private:
  // All requests of the process.
  struct Requests final : InstanceData {
    explicit Requests(InstanceState& /*instance*/) {}
    std::atomic<std::size_t> withMemory = 0;             // those that were granted much
    std::atomic<const ScarceMemory*> waiting = nullptr;  // the one that may wait, until it ends
  };

  bool MayWait();

  Requests& all;
  const MemoryLimit limit;
  std::atomic<bool> hasMemory = false;
};

}  // namespace zolt
