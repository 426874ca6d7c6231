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

// Wakes the threads of a process that sleep while they wait for messages.
class Bell {
 public:
  std::uint32_t Count() const { return state & ~kAsleep; }
  void Ring() {
    std::uint32_t before = state;
    while (!state.compare_exchange_weak(before, (before | kAsleep) + 1)) {
    }
    if (before & kAsleep) syscall(SYS_futex, &state, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
  }
  // Until it has been rung after it was counted, or for so long.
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

struct BellsOfOne : std::array<Bell, kTopics> {};

namespace {

using Test = std::function<bool()>;  // whether what is waited for has come

// Processes that have nothing else to do answer sooner. Many threads that wait at once need the turns: to
// sleep and to wake up is dearer for them than to yield.
constexpr auto kAwake = 150us;
constexpr int kYields = 50;
constexpr auto kLongYields = 1ms;  // others need the processor, and would have it for as long as they like
constexpr auto kShortWait = 8ms;
constexpr auto kLongWait = 100ms;  // after which, and again and again, onLongWait is called
constexpr std::size_t kLooks = 9;  // MPI looks for some of what has come at each eighth test only

// In proportion to the wait so far, so that it takes little longer than it must. An idle grid looks less and
// less often: to wake up is what it pays for. Others on this machine ring when they have sent something, so
// that few looks are enough, for what another thread was just taking from MPI at the ring. But datagrams may
// get lost, and nobody rings for the later steps of a large message.
Clock::duration NextSleep(Clock::duration waited, Arrival arrival) {
  if (!Bells::AreAllHere()) {
    return std::clamp<Clock::duration>(waited / 32, 10us,
                                       std::min<Clock::duration>(1ms + waited / 500, 20ms));
  }
  if (arrival == Arrival::Fetched) return std::clamp<Clock::duration>(waited, 100us, 1ms + waited / 500);
  return std::clamp<Clock::duration>(arrival == Arrival::Rings ? 2 * waited : waited / 32, 10us, 200ms);
}

// Threads that have waited for a while sleep here, and one of them, the poller, tests for all. So a process
// with hundreds of requests whose clients are silent wakes up as often as with one.
class SharedPoll {
 public:
  void Await(Bell& bell, const std::function<void()>& onLongWait, Arrival arrival, const Test& test,
             Clock::time_point start) {
    Waiter self{test, arrival, start, onLongWait ? start + kLongWait : Clock::time_point::max()};
    std::unique_lock guard(lock);
    waiters.push_back(&self);
    if (const auto now = Clock::now(); now + NextSleep(now - start, arrival) < nextPoll) bell.Ring();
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
        PollForAll(bell, guard, self);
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
  struct Waiter {
    const Test& test;
    const Arrival arrival;
    const Clock::time_point start;
    Clock::time_point nextCall;  // of onLongWait
    bool isCalling = false;      // it, without the lock
    bool isDone = false;
    std::condition_variable wake{};
  };

  // Until the poller has what it waits for itself, or has to call its onLongWait.
  void PollForAll(Bell& bell, std::unique_lock<std::mutex>& guard, const Waiter& poller) {
    Clock::time_point lastRung = poller.start;
    for (std::uint32_t count = bell.Count();; count = bell.Count()) {
      const auto begin = Clock::now();
      Clock::duration sleep = Clock::duration::max();
      for (std::size_t i = 0; i < std::max(waiters.size(), kLooks); ++i) {
        Waiter* const waiter = waiters[i % waiters.size()];
        if (waiter->isDone) continue;
        if (waiter->test()) {
          waiter->isDone = true;
          waiter->wake.notify_one();
        } else {
          sleep = std::min(sleep, NextSleep(begin - std::max(lastRung, waiter->start), waiter->arrival));
        }
      }
      const auto now = Clock::now();
      if (poller.isDone || now >= poller.nextCall) return;
      nextPoll = std::min(now + sleep, poller.nextCall);
      guard.unlock();
      bell.Await(count, nextPoll - now);
      guard.lock();
      if (bell.Count() != count) lastRung = Clock::now();
    }
  }

  // As long as somebody waits, somebody polls or has been woken to do so. A thread that finds no poller and
  // can't become one, because it leaves or calls its onLongWait, must therefore pass the wake-up on: it may
  // have been meant for this thread.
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

Bells::Bells(MPI_Comm everybody, Signals& toOthers) {
  MPI_Comm neighbours;
  MPI_Comm_split_type(everybody, MPI_COMM_TYPE_SHARED, 0, MPI_INFO_NULL, &neighbours);
  void* place;
  constexpr MPI_Aint kCacheLine = 64;  // none waits for what another one does
  static_assert(sizeof(BellsOfOne) <= kCacheLine);
  MPI_Win_allocate_shared(kCacheLine, 1, MPI_INFO_NULL, neighbours, &place, &window);
  new (place) BellsOfOne;
  int rank, all, count;
  MPI_Comm_rank(everybody, &rank);
  MPI_Comm_size(everybody, &all);
  MPI_Comm_size(neighbours, &count);
  std::vector<int> ranks(static_cast<std::size_t>(count));
  MPI_Allgather(&rank, 1, MPI_INT, ranks.data(), 1, MPI_INT, neighbours);
  bells.resize(static_cast<std::size_t>(all));
  for (int i = 0; i < count; ++i) {
    MPI_Aint bytes;
    int unit;
    const auto of = static_cast<std::size_t>(ranks[static_cast<std::size_t>(i)]);
    MPI_Win_shared_query(window, i, &bytes, &unit, &bells[of]);
  }
  own = bells[static_cast<std::size_t>(rank)];
  areAllHere = count == all;
  MPI_Comm_free(&neighbours);

  signals = &toOthers;
  const Signals::Member mine = signals->Describe(*std::ranges::min_element(ranks));
  std::vector<Signals::Member> members(static_cast<std::size_t>(all));
  constexpr int kBytes = sizeof mine;
  MPI_Allgather(&mine, kBytes, MPI_BYTE, members.data(), kBytes, MPI_BYTE, everybody);
  signals->Begin(members, rank, [] {
    for (Bell& bell : *own) bell.Ring();
  });
}

Bells::~Bells() {
  signals->StopRinging();
  own = nullptr;
  bells.clear();
  MPI_Win_free(&window);
}

void Bells::Ring(int rank, WaitTopic topic) {
  if (BellsOfOne* const its = bells[static_cast<std::size_t>(rank)]) return (*its)[topic].Ring();
  signals->Ring(rank);
}

void Await(WaitTopic topic, Arrival arrival, const std::function<void()>& onLongWait, const Test& test) {
  thread_local bool hasWaitedLong = false;  // the last time: it is likely to be so again
  const bool isPatient = !std::exchange(hasWaitedLong, false);
  const auto start = Clock::now();
  for (int yields = 1;; ++yields) {
    if (test()) return;
    sched_yield();
    const auto waited = Clock::now() - start;
    if (!isPatient || waited > kLongYields || (waited > kAwake && yields >= kYields)) break;
  }
  // Threads sleep 50 us longer than they want to unless they say that it matters.
  thread_local const int punctual = prctl(PR_SET_TIMERSLACK, 1000);
  (void)punctual;
  Bell& bell = Bells::Own()[topic];
  Clock::time_point lastRung = start;
  for (auto now = Clock::now(); now - start < kShortWait; now = Clock::now()) {
    const std::uint32_t count = bell.Count();
    for (std::size_t i = 0; i < kLooks; ++i) {
      if (test()) return void(hasWaitedLong = now - start > kLongYields);
    }
    bell.Await(count, NextSleep(now - lastRung, arrival));
    if (bell.Count() != count) lastRung = Clock::now();
  }
  hasWaitedLong = true;
  sharedPolls[topic].Await(bell, onLongWait, arrival, test, start);
}

}  // namespace zolt
