// Sends the client the same number at regular intervals during a long step, so that it doesn't take the
// silence for a failure.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

#include "request/client_link.h"

namespace zolt {

// While this object exists no other thread may write to the client.
class Heartbeat {
 public:
  Heartbeat(ClientLink& client, std::int32_t number, std::chrono::milliseconds every)
      : sender([&client, number, every](const std::stop_token& end) {
          std::mutex lock;
          std::condition_variable_any ending;
          std::unique_lock guard(lock);
          for (;;) {
            ending.wait_for(guard, end, every, [] { return false; });
            // Its result doesn't tell whether the step has ended.
            if (end.stop_requested()) return;
            (void)Attempt([&] {  // the next write reports a failure
              client.Write(number);
              return client.Flush();
            });
          }
        }) {}

 private:
  std::jthread sender;
};

}  // namespace zolt
