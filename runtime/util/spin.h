// Busy waiting. Waking a thread takes about 50 µs; in a virtual machine the woken thread may then be queued
// for milliseconds behind the waking one while its own processor is idle.
#pragma once

#include <chrono>
#include <mutex>

namespace zolt {

// Returns false if the time is over. Measures time instead of counting iterations, because the pause
// instruction takes ten times longer on some processors.
template <typename Condition>
bool SpinUntil(Condition condition, std::chrono::steady_clock::time_point end) {
  constexpr int kTurnsPerLook = 16;
  do {
    for (int turn = 0; turn < kTurnsPerLook; ++turn) {
      if (condition()) return true;
#if defined(__x86_64__)
      __builtin_ia32_pause();
#elif defined(__aarch64__)
      asm volatile("yield");
#endif
    }
  } while (std::chrono::steady_clock::now() < end);
  return false;
}

// A mutex that is held for microseconds and that all threads of a pass may need at the same moment. Spins
// before it blocks.
class SpinMutex {
 public:
  void lock() {
    constexpr std::chrono::microseconds kSpinTime{100};
    const auto isTaken = [this] { return mutex.try_lock(); };
    if (!isTaken() && !SpinUntil(isTaken, std::chrono::steady_clock::now() + kSpinTime)) mutex.lock();
  }
  void unlock() { mutex.unlock(); }

 private:
  std::mutex mutex;
};

}  // namespace zolt
