// Threads that wait for work between requests: to take one costs a microsecond, to start one a hundred. The
// thread pool of the server.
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
#include "workers/signal.h"

namespace zolt {

class ThreadCache {
 public:
  // Runs one job after another for whoever holds it.
  class Helper {
   public:
    Helper(QJHandle& host, std::optional<unsigned> processor);  // to stay on
    ~Helper();
    bool HasThread() const { return thread != nullptr; }

    bool IsAsleep() const { return go.HasSleeper(); }
    // For its next job. Then it may run on all of these again.
    void WakeOn(std::size_t processor, const cpu_set_t& allowed);
    // The job must not throw, and lives until it has told its owner that it is done.
    void Start(const std::function<void()>& next) {
      job = &next;
      go.Give();
    }

   private:
    Status Serve(std::optional<unsigned> processor);

    Signal go;
    const std::function<void()>* job = nullptr;  // none: the thread ends
    std::atomic<pid_t> number = 0;               // of the thread
    std::optional<cpu_set_t> freedom;            // that it gets back
    std::unique_ptr<QJThread> thread;
  };
  using Helpers = std::vector<std::unique_ptr<Helper>>;

  explicit ThreadCache(QJHandle& theHost, bool pinThreads = false) : host(theHost), pins(pinThreads) {}

  // Adds helpers until there are `count`. ZOLT_E_NO_MEMORY when the system refuses another thread.
  Status Take(Helpers& helpers, std::size_t count);
  // Before these start to work beside the calling thread.
  void Spread(std::span<const std::unique_ptr<Helper>> helpers) const;
  // They have no job any more.
  void Return(Helpers helpers);
  // Ends those that nobody has needed since the last call.
  void GiveBack();

  QJHandle& host;

 private:
  std::unique_ptr<Helper> StartThread();

  const bool pins;
  std::atomic<unsigned> started = 0;
  std::mutex lock;
  Helpers idle;
  std::size_t unneeded = 0;  // at the beginning of `idle`
};

}  // namespace zolt
