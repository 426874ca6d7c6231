// Wakes one thread. Who waits spins for some microseconds first, because passes over rows follow each other
// closely, and sleeps afterwards.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "host/api/kernel.h"

namespace zolt {

// Tells the processor that a loop only waits.
inline void Pause() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

template <typename Condition>
void SpinUntil(Condition condition) {
  constexpr int kSpins = 1000;
  for (int spin = 0; spin < kSpins && !condition(); ++spin) Pause();
}

class Signal {
 public:
  void Set() {
    // All under the lock: a waiter may destroy the signal as soon as it gets the lock.
    const std::lock_guard guard(lock);
    changed.notify_one();
    isSet.store(true, std::memory_order_release);
  }

  // Takes the signal back. False when the limit passed first.
  bool Wait(Milliseconds limit = kNoLimit) {
    const auto hasCome = [this] { return isSet.load(std::memory_order_acquire); };
    SpinUntil(hasCome);
    std::unique_lock guard(lock);
    if (limit == kNoLimit) {
      changed.wait(guard, hasCome);
    } else if (!changed.wait_for(guard, limit, hasCome)) {
      return false;
    }
    isSet.store(false, std::memory_order_relaxed);
    return true;
  }

 private:
  std::atomic<bool> isSet = false;
  std::mutex lock;
  std::condition_variable changed;
};

}  // namespace zolt
