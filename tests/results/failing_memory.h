// Makes a single allocation of this thread fail, wherever it occurs.
#pragma once

namespace zolt {

class FailingMemory {
 public:
  // The allocation after `successes` successful ones throws std::bad_alloc.
  explicit FailingMemory(int successes);
  ~FailingMemory();

  static bool HasFailed();
};

}  // namespace zolt
