#pragma once

#include <chrono>
#include <thread>

namespace zolt {

// Waits for what nobody tells a test of. If it never comes the test ends by the time limit of all tests.
template <typename Condition>
void Await(Condition condition) {
  while (!condition()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}  // namespace zolt
