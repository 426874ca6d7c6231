#include "threads/signal.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <climits>
#include <ctime>

#include "runtime/util/spin.h"

namespace zolt {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Waking a thread takes about 50 µs, so waiting threads spin first. A thread whose last spin was in vain
// spins for a shorter time, as it has little work or other threads need its processor.
constexpr auto kLongSpin = 100us;
constexpr auto kShortSpin = 10us;
thread_local Clock::duration spinTime = kLongSpin;

// Sleeps while the word has this value, for up to `limit`. May return early.
void SleepOn(std::atomic<std::uint32_t>& word, std::uint32_t value, Clock::duration limit) {
  const auto nanoseconds = std::chrono::nanoseconds(limit).count();
  const timespec time{nanoseconds / 1'000'000'000, nanoseconds % 1'000'000'000};
  syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, value, &time, nullptr, 0);
}

}  // namespace

void Signal::Trigger() {
  std::uint32_t before = state.load(std::memory_order_relaxed);
  while (!state.compare_exchange_weak(before, (before | 1) + 1, std::memory_order_acq_rel)) {
  }
  // Only the address is used. Its memory may have been reused by now; threads that are woken there in error
  // check their condition again.
  if (before & 1) syscall(SYS_futex, &state, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
}

bool Signal::Wait(std::uint32_t seen, Milliseconds limit) {
  const auto isGiven = [&] { return Count() != seen; };
  const Clock::time_point start = Clock::now();
  if (SpinUntil(isGiven, start + spinTime)) {
    spinTime = kLongSpin;
    return true;
  }
  const std::uint32_t awake = seen << 1, asleep = awake | 1;
  while (!isGiven()) {
    const Clock::duration left = limit == kNoLimit ? 1h : start + limit - Clock::now();
    if (left <= 0s) return false;
    std::uint32_t expected = awake;
    state.compare_exchange_strong(expected, asleep, std::memory_order_acq_rel);
    SleepOn(state, asleep, left);
  }
  spinTime = Clock::now() - start < 2 * kLongSpin ? kLongSpin : kShortSpin;
  return true;
}

}  // namespace zolt
