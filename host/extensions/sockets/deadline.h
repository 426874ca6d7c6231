// Waits for a single descriptor with a time limit.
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
  // Remaining time as the argument of poll: rounded up, -1 if there is no limit.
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

// Returns false if the time limit is reached. Errors and the end of the connection count as ready; the next
// call on the descriptor reports them.
inline bool WaitFor(int descriptor, short events, const Deadline& deadline) {
  pollfd entry{descriptor, events, 0};
  int ready = 0;
  while ((ready = poll(&entry, 1, deadline.Left())) < 0 && errno == EINTR) {
  }
  return ready != 0;
}

}  // namespace zolt
