// A thread pool for parallel loops within a request. The request's own thread is the first member, so passes
// over few rows wake no other threads.
//
//   PerThread<Tree> trees(pool);
//   Status status = pool.Run([&](PoolThread& thread) { return Grow(trees.Of(thread)); });
//
// Passes follow each other within microseconds, and per-thread state persists between them.
//
// Algorithms take the pool as an argument. To process one of many groups on a single thread, a task creates a
// pool that consists only of its own thread:
//
//   pool.Run([&](PoolThread& thread) {
//     ThreadPool alone(thread);
//     return Fit(alone, group);
//   });
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "host/api/status.h"
#include "threads/thread_cache.h"

namespace zolt {

class ThreadPool;

// A thread of the pool, as seen by the task that it runs.
class PoolThread {
 public:
  std::size_t Index() const { return index; }
  std::size_t Count() const;  // number of threads in this pass

  // Whether the pass has failed or was cancelled, so that its results aren't needed. Fast enough to be called
  // every thousand rows; a task that doesn't call it can't be cancelled.
  bool MustStop();

  // Barrier: waits until all threads of the pass have arrived or finished. Returns false if the task must
  // stop.
  bool WaitForAll();

 private:
  friend ThreadPool;
  PoolThread(ThreadPool& owner, std::size_t place) : pool(owner), index(place) {}

  ThreadPool& pool;
  const std::size_t index;
};

class ThreadPool {
 public:
  using Task = std::function<Status(PoolThread&)>;
  // Returns an error if the request should stop. Called several times a second on the request's thread.
  using Watch = std::function<Status()>;
  // Checks whether a task may allocate so many bytes, on behalf of CheckInterruption. Called by any thread.
  using MemoryCheck = std::function<Status(std::size_t bytes)>;

  ThreadPool(ThreadCache& threads, std::size_t size, Watch watch = {}, MemoryCheck checkMemory = {});
  // A pool that consists only of this thread. Its passes stop when that thread must stop.
  explicit ThreadPool(PoolThread& thread);
  ~ThreadPool() { Release(); }
  ThreadPool(const ThreadPool&) = delete;
  ThreadPool& operator=(const ThreadPool&) = delete;

  std::size_t Size() const { return size; }

  // Runs the task on all threads, or on the first `count`, and returns when all have finished. Returns the
  // first failure: a status or exception of a task, including processor faults, or the reason of a
  // cancellation. Failures don't affect the next pass. A task that calls Run on its own pool gets
  // ZOLT_E_EXCEPTION.
  Status Run(const Task& task) { return Run(size, task); }
  Status Run(std::size_t count, const Task& task);

  // Returns the threads to the cache for other requests until the next pass.
  void Release();

 private:
  friend PoolThread;

  Status RunAlone(std::size_t count, const Task& task);
  void RunTask(std::size_t index);
  void Fail(Status status);
  void AskWatch();
  bool HasFailed() const { return failure.load(std::memory_order_relaxed) != 0; }
  bool WaitForAll(std::size_t index);
  void OpenBarrier();

  ThreadCache& cache;
  const std::size_t size;
  const Watch watch;
  const MemoryCheck checkMemory;
  ThreadCache::CachedThreads cachedThreads;
  std::vector<std::function<void()>> jobs;

  // State of the current pass.
  std::atomic<bool> isBusy = false;
  const Task* current = nullptr;
  std::size_t threadCount = 0;
  std::atomic<std::uint32_t> failure = 0;
  std::atomic<std::size_t> running = 0;  // threads other than the first
  Signal done;
  std::int64_t nextWatch;

  // State of the barrier: upper half the number of threads in the pass, lower half the number of those
  // waiting.
  std::atomic<std::uint64_t> present = 0;
  Signal allArrived;
};

inline std::size_t PoolThread::Count() const { return pool.threadCount; }
inline bool PoolThread::WaitForAll() { return pool.WaitForAll(index); }
inline bool PoolThread::MustStop() {
  if (index == 0) pool.AskWatch();
  return pool.HasFailed();
}

// Calls job(i) for each i below `count`, on up to `mostThreads` threads. A job may return a status; a failure
// cancels the remaining jobs.
template <typename Job>
Status RunJobs(ThreadPool& pool, std::size_t count, std::size_t mostThreads, Job job) {
  std::atomic<std::size_t> next = 0;
  return pool.Run(std::clamp(std::min(count, mostThreads), std::size_t{1}, pool.Size()),
                  [&](PoolThread& thread) -> Status {
                    for (std::size_t i; (i = next++) < count && !thread.MustStop();)
                      RETURN_IF_FAILED(CallStep(job, i));
                    return {};
                  });
}

// Thread-local state that persists from pass to pass: results, trees, buffers, random streams. Created at a
// thread's first access; destroyed with this object.
template <typename Part>
class PerThread {
 public:
  explicit PerThread(const ThreadPool& pool) : slots(pool.Size()) {}

  template <typename... Arguments>
  Part& Of(const PoolThread& thread, Arguments&&... arguments) {
    std::optional<Part>& part = slots[thread.Index()].part;
    if (!part) part.emplace(std::forward<Arguments>(arguments)...);
    return *part;
  }

  // Visits all existing states in the order of their threads.
  template <typename Visit>
  void ForEach(Visit visit) {
    for (Slot& slot : slots) {
      if (slot.part) visit(*slot.part);
    }
  }

 private:
  struct alignas(64) Slot {  // a cache line of its own
    std::optional<Part> part;
  };
  std::vector<Slot> slots;
};

}  // namespace zolt
