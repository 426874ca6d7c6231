#include "threads/pool.h"

#include <ctime>

#include "host/api/interruption.h"
#include "host/api/small_amounts.h"
#include "runtime/process/agree.h"
#include "runtime/process/memory_cache.h"

namespace zolt {
namespace {

constexpr Milliseconds kWatchEvery{100};

constexpr std::uint64_t kPresent = std::uint64_t{1} << 32;

// Whether some threads are waiting at the barrier and none is running.
bool IsComplete(std::uint64_t present) {
  const std::uint64_t waiting = present % kPresent;
  return waiting > 0 && waiting == present / kPresent;
}

// The resolution is a few milliseconds, but reading takes only a few nanoseconds.
std::int64_t CoarseMilliseconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return std::int64_t{now.tv_sec} * 1000 + now.tv_nsec / 1'000'000;
}

}  // namespace

ThreadPool::ThreadPool(ThreadCache& threads, std::size_t itsSize, Watch itsWatch, MemoryCheck itsMemoryCheck)
    : cache(threads),
      size(itsSize),
      watch(std::move(itsWatch)),
      checkMemory(std::move(itsMemoryCheck)),
      nextWatch(CoarseMilliseconds() + kWatchEvery.count()) {
  for (std::size_t index = 1; index < size; ++index) {
    jobs.emplace_back([this, index] {
      RunTask(index);
      if (running.fetch_sub(1, std::memory_order_acq_rel) == 1) done.Trigger();
    });
  }
}

ThreadPool::ThreadPool(PoolThread& thread)
    : ThreadPool(
          thread.pool.cache, 1,
          [&thread] {
            (void)thread.MustStop();
            return Status(thread.pool.failure);
          },
          thread.pool.checkMemory) {}

void ThreadPool::Release() {
  cache.Return(std::move(cachedThreads));
  cachedThreads.clear();
}

Status ThreadPool::Run(std::size_t count, const Task& task) {
  if (count == 0) return {};
  if (isBusy.exchange(true, std::memory_order_acquire)) return ZOLT_E_EXCEPTION;
  const Status status = RunAlone(count, task);
  isBusy.store(false, std::memory_order_release);
  return status;
}

Status ThreadPool::RunAlone(std::size_t count, const Task& task) {
  RETURN_IF_FAILED(cache.Take(cachedThreads, count - 1));
  cache.Spread(std::span(cachedThreads).first(count - 1));
  SmallAmounts& small = SmallAmountsOfThread();
  const Task counted = [&](PoolThread& thread) {
    const SharedSmallAmounts shared(small);
    return task(thread);
  };
  current = &counted;
  threadCount = count;
  present = count * kPresent;
  failure = 0;
  running = count - 1;
  const std::uint32_t before = done.Count();
  for (std::size_t i = 0; i + 1 < count; ++i) cachedThreads[i]->Start(jobs[i]);
  RunTask(0);
  while (count > 1 && !done.Wait(before, kWatchEvery)) AskWatch();
  return Status(failure);
}

void ThreadPool::RunTask(std::size_t index) {
  PrepareSmallAllocations();
  PoolThread thread(*this, index);
  const Interruption interruption([&](std::size_t bytes) {
    if (thread.MustStop()) return Status(failure);
    return bytes > 0 && checkMemory ? checkMemory(bytes) : Status();
  });
  cache.host.Trap([&] { Fail(Attempt([&] { return (*current)(thread); })); });
  // The remaining threads don't wait for those that have finished.
  if (IsComplete(present.fetch_sub(kPresent, std::memory_order_acq_rel) - kPresent)) OpenBarrier();
}

void ThreadPool::Fail(Status status) {
  std::uint32_t none = 0;
  if (status.Failed()) failure.compare_exchange_strong(none, status.Code());
}

void ThreadPool::AskWatch() {
  if (!watch) return;
  const std::int64_t now = CoarseMilliseconds();
  if (now < nextWatch) return;
  nextWatch = now + kWatchEvery.count();
  Fail(watch());
}

bool ThreadPool::WaitForAll(std::size_t index) {
  const std::uint32_t before = allArrived.Count();
  if (IsComplete(present.fetch_add(1, std::memory_order_acq_rel) + 1)) {
    OpenBarrier();
  } else {
    while (!allArrived.Wait(before, kWatchEvery)) {
      if (index == 0) AskWatch();
    }
  }
  return !HasFailed();
}

// All other threads are waiting, so the counts can't change meanwhile.
void ThreadPool::OpenBarrier() {
  present.fetch_and(~(kPresent - 1), std::memory_order_relaxed);
  allArrived.Trigger();
}

}  // namespace zolt
