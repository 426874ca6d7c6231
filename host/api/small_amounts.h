// Memory that a request takes in amounts too small to check the memory limit for each of them.
// CheckInterruption sums them up.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>

#include "host/api/status.h"

namespace zolt {

// The small amounts of a request, on all its threads. The first 2 MB are free, since the limit has a reserve
// for them. From then on each further megabyte is requested.
class SmallAmounts {
 public:
  // Calls `ask` for this amount, or for a megabyte if that is due. A refused megabyte stays due, so that no
  // thread goes on without it.
  Status Request(std::size_t bytes, const std::function<Status(std::size_t bytes)>& ask);
  void Forget() { unrequested = 0; }

 private:
  std::atomic<std::int64_t> unrequested = 0;  // bytes
};

// Where this thread counts its small amounts.
SmallAmounts& SmallAmountsOfThread();

// Lets this thread count them in `shared` during the lifetime of this object. Otherwise a thread counts them
// separately for each computation.
class SharedSmallAmounts {
 public:
  explicit SharedSmallAmounts(SmallAmounts& shared);
  ~SharedSmallAmounts();
  SharedSmallAmounts(const SharedSmallAmounts&) = delete;
  SharedSmallAmounts& operator=(const SharedSmallAmounts&) = delete;

 private:
  SmallAmounts* const outer;
};

}  // namespace zolt
