// Cooperative interruption: long computations regularly check whether they should continue, and an exception
// ends them if they shouldn't, because the client has gone, the time limit is over or memory is short.
//
//   const Interruption interruption([&](std::size_t bytes) { return MayContinue(bytes); });
//   Compile(text);  // calls CheckInterruption
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "host/api/export.h"
#include "host/api/status.h"

namespace zolt {

struct ZOLT_SHARED_TYPE Interrupted {
  Status reason;
};

// Installs a check for this thread during its lifetime.
class Interruption {
 public:
  // Returns a failure if the computation should end. `bytes` is the memory that it is about to allocate, 0
  // for small amounts.
  using Ask = std::function<Status(std::size_t bytes)>;

  explicit Interruption(Ask itsCheck);
  ~Interruption();
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;

 private:
  friend void CheckInterruption(std::size_t bytes);

  const Ask ask;
  const Interruption* const outer;
};

// Throws Interrupted if the computation should end. Does nothing without an Interruption. Usually takes a few
// nanoseconds.
void CheckInterruption(std::size_t bytes = 0);

// Call this before a vector or text grows: if that means a large allocation, the memory limit is checked.
template <typename Container>
void CheckCapacity(const Container& values, std::size_t count) {
  constexpr std::size_t kWorthAsking = std::size_t{1} << 20;
  const std::size_t bytes = 2 * count * sizeof(typename Container::value_type);
  if (count > values.capacity() && bytes >= kWorthAsking) CheckInterruption(bytes);
}
// Like values.reserve(count), but checks the memory limit first.
template <typename Container>
void ReserveMemory(Container& values, std::size_t count) {
  CheckCapacity(values, count);
  values.reserve(count);
}

// Calls CheckInterruption regularly from a loop, depending on the work done since the last check. An amount
// of 1 corresponds to a few nanoseconds.
class Effort {
 public:
  void Spend(std::size_t amount) {
    left -= static_cast<std::int64_t>(amount);
    if (left < 0) [[unlikely]]
      Ask();
  }

 private:
  void Ask() {
    left = kInterval;
    CheckInterruption();
  }

  static constexpr std::int64_t kInterval = 50'000;  // usually a millisecond
  std::int64_t left = kInterval;
};

}  // namespace zolt
