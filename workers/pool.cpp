/*
 * Runs a task on the calling thread as worker 0 and on cached helpers as the others. Run resets
 * the state of the pass, starts the helpers, works itself and then waits until the last helper has
 * left, asking the watch meanwhile. Failures from tasks and from the watch meet in one code, which
 * workers poll to stop early.
 */
#include "workers/pool.h"

#include <ctime>

#include "host/api/interruption.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

constexpr Milliseconds kWatchEvery{100};

// To a few milliseconds, which is what it takes to be read in a few nanoseconds.
std::int64_t CoarseMilliseconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return std::int64_t{now.tv_sec} * 1000 + now.tv_nsec / 1'000'000;
}

}  // namespace

WorkerPool::WorkerPool(ThreadCache& threads, std::size_t itsSize, Watch itsWatch)
    : cache(threads),
      size(itsSize),
      watch(std::move(itsWatch)),
      nextWatch(CoarseMilliseconds() + kWatchEvery.count()) {
  // Entry i runs worker i + 1, so a pass can't have more than `size` workers.
  for (std::size_t index = 1; index < size; ++index) {
    jobs.emplace_back([this, index] {
      Work(index);
      if (running.fetch_sub(1, std::memory_order_acq_rel) == 1) done.Set();
    });
  }
}

void WorkerPool::Release() {
  cache.Return(std::move(helpers));
  helpers.clear();
}

Status WorkerPool::Run(std::size_t count, const Task& task) {
  if (count == 0) return {};
  RETURN_IF_FAILED(cache.Take(helpers, count - 1));
  current = &task;
  workers = present = count;
  failure = 0;
  arrived = 0;
  // Must be set before a helper starts, as a quick one counts it down at once.
  running = count - 1;
  for (std::size_t helper = 0; helper + 1 < count; ++helper) helpers[helper]->Start(jobs[helper]);
  Work(0);
  while (count > 1 && !done.Wait(kWatchEvery)) AskWatch();
  return Status(failure);
}

void WorkerPool::Work(std::size_t index) {
  Worker worker(*this, index);
  const Interruption interruption(
      [&](std::size_t) { return worker.MustStop() ? Status(failure) : Status(); });
  cache.host.Trap([&] { Fail(Attempt([&] { return (*current)(worker); })); });
  Leave();
}

void WorkerPool::Fail(Status status) {
  std::uint32_t none = 0;
  // Only the first failure replaces the zero; later ones are dropped.
  if (status.Failed()) failure.compare_exchange_strong(none, status.Code());
}

void WorkerPool::AskWatch() {
  if (!watch) return;
  const std::int64_t now = CoarseMilliseconds();
  if (now < nextWatch) return;
  nextWatch = now + kWatchEvery.count();
  Fail(watch());
}

bool WorkerPool::Meet(std::size_t index) {
  // Read before arriving: afterwards the round might already be over, and this worker would wait
  // for the next one.
  const std::uint64_t before = meetings;
  const auto isOver = [&] { return meetings.load(std::memory_order_acquire) != before; };
  {
    const std::lock_guard guard(meeting);
    if (++arrived == present) {
      arrived = 0;
      ++meetings;
      met.notify_all();
    }
  }
  SpinUntil(isOver);
  std::unique_lock guard(meeting);
  while (!met.wait_for(guard, kWatchEvery, isOver)) {
    if (index == 0) AskWatch();
  }
  return !HasFailed();
}

// Those who stay don't wait for those who have gone.
void WorkerPool::Leave() {
  // With 4 workers of whom 3 wait in Meet, the fourth leaving makes both counts 3, which ends the
  // round.
  --present;
  if (arrived == 0) return;
  const std::lock_guard guard(meeting);
  if (arrived == 0 || arrived < present) return;
  arrived = 0;
  ++meetings;
  met.notify_all();
}

}  // namespace zolt
