#include "request/instance.h"

#include "request/running_requests.h"
#include "runtime/process/agree.h"
#include "runtime/process/clock.h"
#include "runtime/process/memory_cache.h"
#include "tables/memory.h"

namespace zolt {
namespace {

constexpr int kMostConcurrent = 10'000;
constexpr int kUsualConcurrent = 20;
constexpr double kPercentOfGrid = 75;  // of the memory, in a grid

RepresentationDescriptor Describe(EncodingId encoding) {
  RepresentationDescriptor own{};
  own.byteOrder = RepresentationDescriptor::kLittleEndian;
  own.encoding[0] = static_cast<std::uint8_t>(encoding >> 8);
  own.encoding[1] = static_cast<std::uint8_t>(encoding);
  return own;
}

}  // namespace

InstanceState::InstanceState(QJHandle& hostHandle, QJGrid& gridHandle, Role itsRole,
                             const ServerOptions& itsOptions)
    : host(hostHandle),
      grid(gridHandle),
      role(itsRole),
      options(itsOptions),
      transcoder(*CreateTranscoder(options.encoding)),
      locale(CreateLocale(options.locale).value_or(*CreateLocale(U"en_US"))),
      hosts{grid.ProcessorName()},
      alone(CreateLocalGrid()),
      representation(Describe(options.encoding)),
      threads(host, options.pinThreads),
      maxConcurrent(options.maxConcurrent >= 1 && options.maxConcurrent <= kMostConcurrent
                        ? options.maxConcurrent
                        : kUsualConcurrent),
      memoryPercent(
          options.memoryPercent.value_or(role == Role::Soloist ? MemoryLimit::kAvailable : kPercentOfGrid)),
      streamPercent(options.streamPercent.value_or(memoryPercent)),
      virtualBytes(options.virtualBytes),
      startTime(qjzdttme()),
      startText(TimeText(std::time(nullptr))),
      lastTableChange(startTime),
      lastConnection(startTime) {
  CacheFreedMemory();  // returned to the system by Housekeep
}

InstanceState::~InstanceState() {
  while (!storedData.empty()) storedData.pop_back();
}

void InstanceState::ReleaseUnused() {
  threads.ReleaseUnused();
  ReleaseCachedMemory();
}

void InstanceState::EndConnection() {
  ++ended;
  const auto isIdle = [&running = Data<RunningRequests>().count] { return running == 0; };
  if (!EndGrantsIf(isIdle)) return;
  (void)Attempt([this] {
    // Each thread retains memory that only this thread can return. The first call spares those of the last
    // request.
    for (int i = 0; i < 2; ++i) threads.ReleaseUnused();
    ReleaseMemoryOfThread();
    ReleaseCachedMemory();
    return Status();
  });
}

void InstanceState::Housekeep() {
  const std::int64_t now = connections + ended;
  const bool isQuiet = std::exchange(connectionChanges, now) == now;
  // Releases threads that weren't needed since the last call. Memory stays as long as clients connect, since
  // they need about as much as those before.
  if (isQuiet && !wasQuiet) ReleaseCachedMemory();
  if (!isQuiet || !wasQuiet) threads.ReleaseUnused();
  wasQuiet = isQuiet;
  std::vector<InstanceData*> states;
  {
    const std::lock_guard guard(storedDataLock);
    for (const auto& [type, state] : storedData) states.push_back(state.get());
  }
  for (InstanceData* state : states) state->Housekeep();  // without the lock, so that requests don't wait
}

}  // namespace zolt
