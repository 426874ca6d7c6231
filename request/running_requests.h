#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "request/instance.h"

namespace zolt {

// Counts the requests that may use memory. Connected clients that haven't sent any don't count.
struct RunningRequests final : InstanceData {
  explicit RunningRequests(InstanceState& /*instance*/) {}

  // Counts a request until the last copy of the result is destroyed.
  std::shared_ptr<void> Begin() {
    ++count;
    return {nullptr, [this](void*) { --count; }};
  }

  std::atomic<std::int64_t> count = 0;
};

}  // namespace zolt
