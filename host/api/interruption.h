// Long work asks now and then whether it should go on, and is thrown out of when it shouldn't: its client may
// have gone, its time be over, or the memory be needed by others.
//
//   const Interruption asked([&](std::size_t bytes) { return MayGoOn(bytes); });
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

// As long as it lives, work on this thread asks it.
class Interruption {
 public:
  // Tells why the work should end, if it should. `bytes` is what it is about to take, 0 when that is little.
  using Ask = std::function<Status(std::size_t bytes)>;

  explicit Interruption(Ask whom);
  ~Interruption();
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;

 private:
  friend void CheckInterruption(std::size_t bytes);

  const Ask ask;
  const Interruption* const outer;
};

// Throws Interrupted. Where nobody can be asked the work goes on. A few nanoseconds, as a rule.
void CheckInterruption(std::size_t bytes = 0);

// To be called before a vector or text grows: if it moves into much more memory, there may be none for it.
template <typename Container>
void AskForRoom(const Container& values, std::size_t count) {
  constexpr std::size_t kWorthAsking = std::size_t{1} << 20;
  const std::size_t bytes = 2 * count * sizeof(typename Container::value_type);
  if (count > values.capacity() && bytes >= kWorthAsking) CheckInterruption(bytes);
}

// How much a loop has done since it last asked. What counts is time: a step of 1 takes some nanoseconds.
class Effort {
 public:
  void Spend(std::size_t amount) {
    left -= static_cast<std::int64_t>(amount);
    if (left < 0) [[unlikely]]
      Ask();
  }

 private:
  void Ask() {
    left = kStretch;
    CheckInterruption();
  }

  static constexpr std::int64_t kStretch = 50'000;  // a millisecond, as a rule
  std::int64_t left = kStretch;
};

}  // namespace zolt
