// Waits on one descriptor.
#pragma once

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>

#include "host/api/kernel.h"

namespace zolt {

class Deadline {
 public:
  explicit Deadline(Milliseconds limit) : isLimited(limit != kNoLimit), end(Clock::now() + limit) {}

  bool IsLimited() const { return isLimited; }
  // In the form that poll takes: rounded up, -1 for ever.
  int Left() const {
    if (!isLimited) return -1;
    const auto left = std::chrono::ceil<Milliseconds>(end - Clock::now()).count();
    return static_cast<int>(std::clamp<std::int64_t>(left, 0, INT_MAX));
  }

 private:
  using Clock = std::chrono::steady_clock;
  bool isLimited;
  Clock::time_point end;
};

// False when the time has run out. An error or the peer's end counts as ready: the next call tells which it
// is.
inline bool WaitFor(int descriptor, short events, const Deadline& deadline) {
  pollfd entry{descriptor, events, 0};
  int ready = 0;
  while ((ready = poll(&entry, 1, deadline.Left())) < 0 && errno == EINTR) {
  }
  return ready != 0;
}

}  // namespace zolt
