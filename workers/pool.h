// The workers of a request: threads that carry out one pass after another. The request's own thread is the
// first of them, so a pass over few rows wakes nobody. A thread pool for parallel loops.
//
//   PerWorker<Tree> trees(pool);
//   Status status = pool.Run([&](Worker& worker) { return Grow(trees.Of(worker)); });
//
// Passes follow each other within microseconds, and a worker finds in the next one what it has kept.
//
// An engine gets the pool on which its passes run. Where it works for one group among many, a task gives it a
// pool of that worker alone:
//
//   pool.Run([&](Worker& worker) {
//     WorkerPool alone(worker);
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
#include "workers/thread_cache.h"

namespace zolt {

class WorkerPool;

// One worker, as the task of a pass sees it.
class Worker {
 public:
  std::size_t Index() const { return index; }
  std::size_t Count() const;  // of the workers in this pass

  // Whether the pass has failed or is cancelled, so that nobody wants the rest of its work. Cheap enough to
  // be asked for every thousand rows; a task that doesn't ask can't be cancelled.
  bool MustStop();

  // Waits until all workers have come here or left the pass. False when the task must stop.
  bool Meet();

 private:
  friend WorkerPool;
  Worker(WorkerPool& owner, std::size_t place) : pool(owner), index(place) {}

  WorkerPool& pool;
  const std::size_t index;
};

class WorkerPool {
 public:
  using Task = std::function<Status(Worker&)>;
  // Tells why the request should stop, if it should. Asked several times a second, on the request's thread.
  using Watch = std::function<Status()>;
  // Tells whether a task may take that many bytes when it calls CheckInterruption. Asked by any worker.
  using Room = std::function<Status(std::size_t bytes)>;

  WorkerPool(ThreadCache& threads, std::size_t size, Watch watch = {}, Room room = {});
  // Of one worker, on its thread. Its passes stop when that worker must.
  explicit WorkerPool(Worker& worker);
  ~WorkerPool() { Release(); }
  WorkerPool(const WorkerPool&) = delete;
  WorkerPool& operator=(const WorkerPool&) = delete;

  std::size_t Size() const { return size; }

  // Runs the task on all workers, or on the first `count`, and returns when all have left it. The status is
  // the first failure: what a task returned or threw, faults included, or the reason of a cancellation. The
  // next pass starts afresh. A task that starts another one on its own pool gets ZOLT_E_EXCEPTION.
  Status Run(const Task& task) { return Run(size, task); }
  Status Run(std::size_t count, const Task& task);

  // Gives the threads to other requests until the next pass.
  void Release();

 private:
  friend Worker;

  Status RunAlone(std::size_t count, const Task& task);
  void Work(std::size_t index);
  void Fail(Status status);
  void AskWatch();
  bool HasFailed() const { return failure.load(std::memory_order_relaxed) != 0; }
  bool Meet(std::size_t index);
  void GoOn();

  ThreadCache& cache;
  const std::size_t size;
  const Watch watch;
  const Room room;
  ThreadCache::Helpers helpers;
  std::vector<std::function<void()>> jobs;

  // The pass.
  std::atomic<bool> isBusy = false;
  const Task* current = nullptr;
  std::size_t workers = 0;
  std::atomic<std::uint32_t> failure = 0;
  std::atomic<std::size_t> running = 0;  // helpers
  Signal done;
  std::int64_t nextWatch;

  // Who meets whom: the workers in the pass, and in the lower half those of them who wait for the others.
  std::atomic<std::uint64_t> present = 0;
  Signal met;
};

inline std::size_t Worker::Count() const { return pool.workers; }
inline bool Worker::Meet() { return pool.Meet(index); }
inline bool Worker::MustStop() {
  if (index == 0) pool.AskWatch();
  return pool.HasFailed();
}

// Calls job(i) for each i below `count`, on as many workers as are worth their while. A job may return a
// status, whose failure ends them all.
template <typename Job>
Status RunJobs(WorkerPool& pool, std::size_t count, std::size_t workers, Job job) {
  std::atomic<std::size_t> next = 0;
  return pool.Run(std::clamp(std::min(count, workers), std::size_t{1}, pool.Size()),
                  [&](Worker& worker) -> Status {
                    for (std::size_t i; (i = next++) < count && !worker.MustStop();) RETURN_IF_FAILED(job(i));
                    return {};
                  });
}

// What a task keeps for each worker from pass to pass: results, trees, buffers, a random stream. A worker
// makes its part when it first asks for it, and all parts go with this object.
template <typename Part>
class PerWorker {
 public:
  explicit PerWorker(const WorkerPool& pool) : slots(pool.Size()) {}

  template <typename... Arguments>
  Part& Of(const Worker& worker, Arguments&&... arguments) {
    std::optional<Part>& part = slots[worker.Index()].part;
    if (!part) part.emplace(std::forward<Arguments>(arguments)...);
    return *part;
  }

  // Visits the parts that were made, in the order of the workers.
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
