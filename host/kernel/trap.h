#pragma once

#include <functional>

namespace zolt {

// Faults of the processor become exceptions inside TrapFaults from the first call on.
void TrapFaults(const std::function<void()>& body);

}  // namespace zolt
