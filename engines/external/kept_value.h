// The value that modules keep from one request to the next. Who has it keeps all others from it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "host/api/interruption.h"
#include "runtime/process/agree.h"

namespace zolt {

class KeptValue {
 public:
  // False when another one has it, and nobody wants to wait or the request should end.
  bool Take(const void* request, bool waits) {
    constexpr std::chrono::milliseconds kAskEvery{50};
    std::unique_lock guard(lock);
    while (holder) {
      if (!waits || Attempt([] { return CheckInterruption(), Status(); }).Failed()) return false;
      released.wait_for(guard, kAskEvery);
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

  void* value = nullptr;  // for the holder

 private:
  std::mutex lock;
  std::condition_variable released;
  const void* holder = nullptr;
};

}  // namespace zolt
