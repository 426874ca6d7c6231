// Waiting without sleep. To wake a thread takes some 50 µs; in a virtual machine it may then stand behind the
// one who has woken it for milliseconds, while its own processor is idle.
#pragma once

#include <chrono>
#include <mutex>

namespace zolt {

// False when the end came first. Time counts and not turns, which last ten times longer on some processors
// than on others.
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

// For what all workers of a pass want at the same moment, and each for microseconds.
class BriefMutex {
 public:
  void lock() {
    constexpr std::chrono::microseconds kPatience{100};
    const auto isTaken = [this] { return mutex.try_lock(); };
    if (!isTaken() && !SpinUntil(isTaken, std::chrono::steady_clock::now() + kPatience)) mutex.lock();
  }
  void unlock() { mutex.unlock(); }

 private:
  std::mutex mutex;
};

}  // namespace zolt
