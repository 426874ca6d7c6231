// Tells a client again and again that a long step isn't done yet, lest it take the silence for a failure.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

#include "request/client_link.h"

namespace zolt {

// As long as this lives nobody else may write to the client.
class Heartbeat {
 public:
  // Says the word as often as that.
  Heartbeat(ClientLink& client, std::int32_t word, std::chrono::milliseconds every)
      : teller([&client, word, every](const std::stop_token& end) {
          std::mutex lock;
          std::condition_variable_any ending;
          std::unique_lock guard(lock);
          while (!ending.wait_for(guard, end, every, [&] { return end.stop_requested(); })) {
            (void)Attempt([&] {  // the next one who writes will hear of a failure
              client.Write(word);
              return client.Flush();
            });
          }
        }) {}

 private:
  std::jthread teller;
};

}  // namespace zolt
