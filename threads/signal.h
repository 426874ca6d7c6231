// An event that threads wait for. They spin for a while, as parallel passes follow each other closely, and
// then sleep on a futex.
#pragma once

#include <atomic>
#include <cstdint>

#include "host/api/kernel.h"

namespace zolt {

// The event occurs repeatedly, triggered by one thread at a time. A waiting thread specifies the number of
// occurrences that it has seen:
//
//   const std::uint32_t seen = signal.Count();
//   RequestTheEvent();
//   signal.Wait(seen);
class Signal {
 public:
  std::uint32_t Count() const { return state.load(std::memory_order_acquire) >> 1; }

  bool HasSleeper() const { return state.load(std::memory_order_relaxed) & 1; }

  // Waiting threads may destroy the signal before this returns.
  void Trigger();

  // Returns false after a timeout.
  bool Wait(std::uint32_t seen, Milliseconds limit = kNoLimit);

 private:
  std::atomic<std::uint32_t> state = 0;  // number of occurrences; the lowest bit marks sleeping threads
};

}  // namespace zolt
