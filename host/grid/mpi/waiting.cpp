#include "host/grid/mpi/waiting.h"

#include <linux/futex.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

namespace zolt {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A futex-based counter that wakes threads of a process which sleep while waiting for messages.
class WakeupCounter {
 public:
  std::uint32_t Count() const { return state & ~kAsleep; }
  void WakeUp() {
    std::uint32_t before = state;
    while (!state.compare_exchange_weak(before, (before | kAsleep) + 1)) {
    }
    if (before & kAsleep) syscall(SYS_futex, &state, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
  }
  // Waits until the counter differs from `counted`, or for this time.
  void Await(std::uint32_t counted, Clock::duration longest) {
    std::uint32_t expected = counted;
    if (longest <= 0ns) return;
    if (!state.compare_exchange_strong(expected, counted | kAsleep) && expected != (counted | kAsleep))
      return;
    const timespec time{longest / 1s, longest % 1s / 1ns};
    syscall(SYS_futex, &state, FUTEX_WAIT, counted | kAsleep, &time, nullptr, 0);
  }

 private:
  static constexpr std::uint32_t kAsleep = 1;
  std::atomic<std::uint32_t> state = 0;
};

struct ProcessWakeups : std::array<WakeupCounter, kTopics> {};

namespace {

using Test = std::function<bool()>;  // whether the awaited data has arrived

// Yielding gives faster replies if a process has nothing else to do. Many waiting threads need the number of
// yields: for them sleeping and waking up is slower than yielding.
constexpr auto kShortYields = 150us;
constexpr int kYields = 50;
// Other threads need the processor and would keep it for as long as they can.
constexpr auto kLongYields = 1ms;
constexpr auto kShortWait = 8ms;
constexpr auto kLongWait = 100ms;         // interval for calling onLongWait
constexpr std::size_t kTestsPerPoll = 9;  // MPI checks some transports only at every eighth test

// The time until the next poll grows with the wait so far, so that the delay is small in proportion, and an
// idle grid polls less and less often, because each wake-up costs time. Processes on this machine send a
// wake-up with each message, so few polls are enough there; they are needed if another thread was just
// calling MPI at the wake-up. But datagrams can get lost, and the later steps of large messages cause no
// wake-up.
Clock::duration NextSleep(Clock::duration waited, Arrival arrival) {
  if (!Wakeups::AreAllHere()) {
    return std::clamp<Clock::duration>(waited / 32, 10us,
                                       std::min<Clock::duration>(1ms + waited / 500, 20ms));
  }
  if (arrival == Arrival::Fetched) return std::clamp<Clock::duration>(waited, 100us, 1ms + waited / 500);
  return std::clamp<Clock::duration>(arrival == Arrival::WakesUp ? 2 * waited : waited / 32, 10us, 200ms);
}

// Threads that have waited for some time sleep here, and one of them, the poller, tests for all. So a process
// with hundreds of requests from silent clients wakes up as rarely as with one.
class SharedPoll {
 public:
  void Await(WakeupCounter& counter, const std::function<void()>& onLongWait, Arrival arrival,
             const Test& test, Clock::time_point start) {
    Waiter self{test, arrival, start, onLongWait ? start + kLongWait : Clock::time_point::max()};
    std::unique_lock guard(lock);
    waiters.push_back(&self);
    if (const auto now = Clock::now(); now + NextSleep(now - start, arrival) < nextPoll) counter.WakeUp();
    while (!self.isDone) {
      if (Clock::now() >= self.nextCall) {
        self.isCalling = true;
        if (!hasPoller) WakeNextPoller(self);
        guard.unlock();
        onLongWait();
        guard.lock();
        self.isCalling = false;
        self.nextCall = Clock::now() + kLongWait;
      } else if (!hasPoller) {
        hasPoller = true;
        PollForAll(counter, guard, self);
        hasPoller = false;
        WakeNextPoller(self);
      } else if (onLongWait) {
        self.wake.wait_until(guard, self.nextCall);
      } else {
        self.wake.wait(guard);
      }
    }
    std::erase(waiters, &self);
    if (!hasPoller) WakeNextPoller(self);
  }

 private:
  // A thread that waits for data.
  struct Waiter {
    const Test& test;
    const Arrival arrival;
    const Clock::time_point start;
    Clock::time_point nextCall;  // next call of onLongWait
    bool isCalling = false;      // onLongWait, without the lock
    bool isDone = false;
    std::condition_variable wake{};
  };

  // Polls until the poller's own data has arrived, or it must call its onLongWait.
  void PollForAll(WakeupCounter& counter, std::unique_lock<std::mutex>& guard, const Waiter& poller) {
    Clock::time_point lastWakeup = poller.start;
    for (std::uint32_t count = counter.Count();; count = counter.Count()) {
      const auto begin = Clock::now();
      Clock::duration sleep = Clock::duration::max();
      for (std::size_t i = 0; i < std::max(waiters.size(), kTestsPerPoll); ++i) {
        Waiter* const waiter = waiters[i % waiters.size()];
        if (waiter->isDone) continue;
        if (waiter->test()) {
          waiter->isDone = true;
          waiter->wake.notify_one();
        } else {
          sleep = std::min(sleep, NextSleep(begin - std::max(lastWakeup, waiter->start), waiter->arrival));
        }
      }
      const auto now = Clock::now();
      if (poller.isDone || now >= poller.nextCall) return;
      nextPoll = std::min(now + sleep, poller.nextCall);
      guard.unlock();
      counter.Await(count, nextPoll - now);
      guard.lock();
      if (counter.Count() != count) lastWakeup = Clock::now();
    }
  }

  // While threads wait, one of them polls or has been woken to do so. A thread that finds no poller and can't
  // become one, because it returns or calls its onLongWait, must pass the wake-up on, since it may have been
  // the only one.
  void WakeNextPoller(const Waiter& self) {
    for (Waiter* const waiter : waiters) {
      if (waiter != &self && !waiter->isDone && !waiter->isCalling) return waiter->wake.notify_one();
    }
  }

  std::mutex lock;
  std::vector<Waiter*> waiters;
  bool hasPoller = false;
  Clock::time_point nextPoll;
};

std::array<SharedPoll, kTopics> sharedPolls;  // of this process

}  // namespace

Wakeups::Wakeups(MPI_Comm allProcesses, MachineDatagrams& machineDatagrams) {
  MPI_Comm neighbours;
  MPI_Comm_split_type(allProcesses, MPI_COMM_TYPE_SHARED, 0, MPI_INFO_NULL, &neighbours);
  void* place;
  constexpr MPI_Aint kCacheLine = 64;  // avoids false sharing between processes
  static_assert(sizeof(ProcessWakeups) <= kCacheLine);
  MPI_Win_allocate_shared(kCacheLine, 1, MPI_INFO_NULL, neighbours, &place, &window);
  new (place) ProcessWakeups;
  int rank, all, count;
  MPI_Comm_rank(allProcesses, &rank);
  MPI_Comm_size(allProcesses, &all);
  MPI_Comm_size(neighbours, &count);
  std::vector<int> ranks(static_cast<std::size_t>(count));
  MPI_Allgather(&rank, 1, MPI_INT, ranks.data(), 1, MPI_INT, neighbours);
  wakeups.resize(static_cast<std::size_t>(all));
  for (int i = 0; i < count; ++i) {
    MPI_Aint bytes;
    int unit;
    const auto of = static_cast<std::size_t>(ranks[static_cast<std::size_t>(i)]);
    MPI_Win_shared_query(window, i, &bytes, &unit, &wakeups[of]);
  }
  own = wakeups[static_cast<std::size_t>(rank)];
  areAllHere = count == all;
  MPI_Comm_free(&neighbours);

  datagrams = &machineDatagrams;
  const MachineDatagrams::Member mine = datagrams->Describe(*std::ranges::min_element(ranks));
  std::vector<MachineDatagrams::Member> members(static_cast<std::size_t>(all));
  constexpr int kBytes = sizeof mine;
  MPI_Allgather(&mine, kBytes, MPI_BYTE, members.data(), kBytes, MPI_BYTE, allProcesses);
  datagrams->Begin(members, rank, [] {
    for (WakeupCounter& counter : *own) counter.WakeUp();
  });
}

Wakeups::~Wakeups() {
  datagrams->StopWakeups();
  own = nullptr;
  wakeups.clear();
  MPI_Win_free(&window);
}

void Wakeups::WakeUp(int rank, WaitTopic topic) {
  if (ProcessWakeups* const its = wakeups[static_cast<std::size_t>(rank)]) return (*its)[topic].WakeUp();
  datagrams->WakeUp(rank);
}

void Await(WaitTopic topic, Arrival arrival, const std::function<void()>& onLongWait, const Test& test) {
  thread_local bool hasWaitedLong = false;  // in the last call; it is then likely to happen again
  const bool yieldsLong = !std::exchange(hasWaitedLong, false);
  const auto start = Clock::now();
  for (int yields = 1;; ++yields) {
    if (test()) return;
    sched_yield();
    const auto waited = Clock::now() - start;
    if (!yieldsLong || waited > kLongYields || (waited > kShortYields && yields >= kYields)) break;
  }
  // By default the system lets threads sleep up to 50 us longer than requested.
  thread_local const int punctual = prctl(PR_SET_TIMERSLACK, 1000);
  (void)punctual;
  WakeupCounter& counter = Wakeups::Own()[topic];
  Clock::time_point lastWakeup = start;
  for (auto now = Clock::now(); now - start < kShortWait; now = Clock::now()) {
    const std::uint32_t count = counter.Count();
    for (std::size_t i = 0; i < kTestsPerPoll; ++i) {
      if (test()) return void(hasWaitedLong = now - start > kLongYields);
    }
    counter.Await(count, NextSleep(now - lastWakeup, arrival));
    if (counter.Count() != count) lastWakeup = Clock::now();
  }
  hasWaitedLong = true;
  sharedPolls[topic].Await(counter, onLongWait, arrival, test, start);
}

}  // namespace zolt
