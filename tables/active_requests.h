#pragma once

#include <atomic>
#include <cstddef>

namespace zolt {

// Requests of this process that have threads. The memory limit has a reserve for the small amounts that each
// thread takes.
struct ActiveRequests {
  std::atomic<std::size_t> requests = 0, threads = 0;  // the latter of all these requests together

  void Add(std::size_t itsThreads) { ++requests, threads += itsThreads; }
  void Remove(std::size_t itsThreads) { --requests, threads -= itsThreads; }
  // Threads of all requests but one.
  std::size_t FurtherThreads() const {
    const std::size_t all = threads, count = requests;
    return count > 1 ? all - all / count : 0;
  }
};
inline ActiveRequests activeRequests;

}  // namespace zolt
