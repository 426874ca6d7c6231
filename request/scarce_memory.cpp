#include "request/scarce_memory.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "host/api/interruption.h"

namespace zolt {

ScarceMemory::ScarceMemory(InstanceState& instance, const MemoryLimit& itsLimit)
    : all(instance.Data<Requests>()), limit(itsLimit) {}

ScarceMemory::~ScarceMemory() {
  all.withMemory -= hasMemory;
  const ScarceMemory* mine = this;
  all.waiting.compare_exchange_strong(mine, nullptr);
}

Status ScarceMemory::Check(std::size_t bytes) {
  constexpr std::size_t kMuch = std::size_t{1} << 20;
  constexpr std::chrono::milliseconds kStep{50};
  constexpr int kMostSteps = 200;
  // What the others were granted counts for a moment after they have ended.
  constexpr int kStepsAlone = 6;
  Status status = limit.CheckTemporaryMemory(static_cast<double>(bytes));
  for (int steps = status.Failed() && MayWait() ? kMostSteps : 0; status.Failed() && steps > 0; --steps) {
    std::this_thread::sleep_for(kStep);
    CheckInterruption();
    status = limit.CheckTemporaryMemory(static_cast<double>(bytes));
    if (!MayWait()) steps = std::min(steps, kStepsAlone);
  }
  if (status.Ok() && bytes >= kMuch && !hasMemory.exchange(true)) ++all.withMemory;
  return status;
}

// The processes of a grid would wait for each other.
bool ScarceMemory::MayWait() {
  if (limit.isOfGrid || all.withMemory <= hasMemory) return false;
  const ScarceMemory* other = nullptr;
  return all.waiting.compare_exchange_strong(other, this) || other == this;
}

}  // namespace zolt
