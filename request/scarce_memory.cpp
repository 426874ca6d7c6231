#include "request/scarce_memory.h"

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
  constexpr std::chrono::milliseconds kLongest{10'000}, kStep{50};
  Status status = limit.CheckTemporaryMemory(static_cast<double>(bytes));
  for (auto waited = kStep; status.Failed() && waited <= kLongest && MayWait(); waited += kStep) {
    std::this_thread::sleep_for(kStep);
    CheckInterruption();
    status = limit.CheckTemporaryMemory(static_cast<double>(bytes));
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
