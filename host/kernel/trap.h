#pragma once

#include <functional>

namespace zolt {

// Runs `body` and converts processor faults inside it to exceptions. The first call installs the signal
// handlers.
void TrapFaults(const std::function<void()>& body);

}  // namespace zolt
