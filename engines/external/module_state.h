// A value that a module stores between requests, with an exclusive lock for the request that uses it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "host/api/interruption.h"
#include "runtime/process/agree.h"

namespace zolt {

class ModuleState {
 public:
  // Acquires the value for a request. Returns false if another request has it and `waits` is false or the
  // request is interrupted.
  bool Take(const void* request, bool waits) {
    constexpr std::chrono::milliseconds kCheckInterval{50};
    std::unique_lock guard(lock);
    while (holder) {
      if (!waits || Attempt([] { return CheckInterruption(), Status(); }).Failed()) return false;
      released.wait_for(guard, kCheckInterval);
    }
    holder = request;
    return true;
  }
  void Release(const void* request) {
    const std::lock_guard guard(lock);
    if (holder != request) return;
    holder = nullptr;
    released.notify_one();
  }

  void* value = nullptr;  // only to be accessed by the holder

 private:
  std::mutex lock;
  std::condition_variable released;
  const void* holder = nullptr;
};

}  // namespace zolt
