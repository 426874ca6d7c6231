#pragma once

#include <chrono>
#include <thread>

namespace zolt {

// Polls until a condition holds, for events without notification. If it never does, the test ends by its time
// limit.
template <typename Condition>
void Await(Condition condition) {
  while (!condition()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}  // namespace zolt
