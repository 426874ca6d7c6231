// Lets one allocation of this thread fail, wherever it is made.
#pragma once

namespace zolt {

class FailingMemory {
 public:
  // The allocation that follows `successes` others throws std::bad_alloc.
  explicit FailingMemory(int successes);
  ~FailingMemory();

  static bool HasFailed();
};

}  // namespace zolt
