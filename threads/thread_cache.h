// Caches idle threads between requests: reusing a thread takes a microsecond, starting one takes a hundred.
#pragma once

#include <sched.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "host/api/kernel.h"
#include "threads/signal.h"

namespace zolt {

class ThreadCache {
 public:
  // A thread that runs one job after another for its current owner.
  class CachedThread {
   public:
    CachedThread(QJHandle& host, std::optional<unsigned> processor);  // to bind the thread to, if any
    ~CachedThread();
    bool HasThread() const { return thread != nullptr; }

    bool IsAsleep() const { return go.HasSleeper(); }
    // Binds the thread to a processor until it has woken up; then it may run on all `allowed` ones again.
    void WakeOn(std::size_t processor, const cpu_set_t& allowed);
    // The job must not throw. It must exist until it has notified its owner.
    void Start(const std::function<void()>& next) {
      job = &next;
      go.Trigger();
    }

   private:
    Status Serve(std::optional<unsigned> processor);

    Signal go;
    const std::function<void()>* job = nullptr;  // null ends the thread
    std::atomic<pid_t> number = 0;               // thread id
    std::optional<cpu_set_t> allowedLater;       // processors allowed after waking up
    std::unique_ptr<QJThread> thread;
  };
  using CachedThreads = std::vector<std::unique_ptr<CachedThread>>;

  explicit ThreadCache(QJHandle& theHost, bool pinThreads = false) : host(theHost), pins(pinThreads) {}

  // Adds threads until there are `count`. Returns ZOLT_E_NO_MEMORY if the system refuses another thread.
  Status Take(CachedThreads& cachedThreads, std::size_t count);
  // Assigns sleeping threads to different processors before they start to work beside the calling thread.
  void Spread(std::span<const std::unique_ptr<CachedThread>> cachedThreads) const;
  // Returns threads that have finished their jobs.
  void Return(CachedThreads cachedThreads);
  // Ends the threads that haven't been used since the last call.
  void ReleaseUnused();

  QJHandle& host;

 private:
  std::unique_ptr<CachedThread> StartThread();

  const bool pins;
  std::atomic<unsigned> started = 0;
  std::mutex lock;
  CachedThreads idle;
  std::size_t unneeded = 0;  // the first ones in `idle`, unused since the last ReleaseUnused
};

}  // namespace zolt
