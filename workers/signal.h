// Lets threads go on that wait. They stay awake for a while, because passes over rows follow each other
// closely, and sleep afterwards. They spin, then park.
#pragma once

#include <atomic>
#include <cstdint>

#include "host/api/kernel.h"

namespace zolt {

// Given again and again, by one thread at a time. Whoever waits says how many it has seen:
//
//   const std::uint32_t seen = signal.Count();
//   AskSomebodyToGiveIt();
//   signal.Wait(seen);
class Signal {
 public:
  std::uint32_t Count() const { return state.load(std::memory_order_acquire) >> 1; }

  bool HasSleeper() const { return state.load(std::memory_order_relaxed) & 1; }

  // Those who have waited may destroy the signal before this returns.
  void Give();

  // False when the limit passed first.
  bool Wait(std::uint32_t seen, Milliseconds limit = kNoLimit);

 private:
  std::atomic<std::uint32_t> state =
      0;  // how often it was given, and in the lowest bit whether anybody sleeps
};

}  // namespace zolt
