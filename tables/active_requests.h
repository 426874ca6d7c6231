#pragma once

#include <atomic>
#include <cstddef>

namespace zolt {

// Number of requests of this process that have threads. The memory limit has a reserve for the small amounts
// that each of them takes.
inline std::atomic<std::size_t> activeRequests = 0;

}  // namespace zolt
