#include "request/instance.h"

#include "runtime/process/clock.h"
#include "runtime/process/heap.h"
#include "tables/memory.h"

namespace zolt {
namespace {

constexpr int kMostConcurrent = 10'000;
constexpr int kUsualConcurrent = 20;
constexpr double kPercentOfGrid = 75;  // of the memory

RepresentationDescriptor Describe(EncodingId encoding) {
  RepresentationDescriptor own{};
  own.byteOrder = RepresentationDescriptor::kLittleEndian;
  own.encoding[0] = static_cast<std::uint8_t>(encoding >> 8);
  own.encoding[1] = static_cast<std::uint8_t>(encoding);
  return own;
}

}  // namespace

InstanceState::InstanceState(QJHandle& theHost, QJGrid& theGrid, Role itsRole,
                             const ServerOptions& itsOptions)
    : host(theHost),
      grid(theGrid),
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
  KeepMemoryAtHand();  // which Housekeep gives back
}

InstanceState::~InstanceState() {
  while (!kept.empty()) kept.pop_back();
}

void InstanceState::GiveBack() {
  threads.GiveBack();
  GiveBackMemory();
}

void InstanceState::Housekeep() {
  const std::int64_t now = connections + ended;
  const bool isQuiet = std::exchange(comingsAndGoings, now) == now;
  // Threads that nobody has needed since the last time may end. Memory stays for as long as clients come, who
  // want as much as those before.
  if (isQuiet && !wasQuiet) GiveBackMemory();
  if (!isQuiet || !wasQuiet) threads.GiveBack();
  wasQuiet = isQuiet;
  std::vector<KeptState*> states;
  {
    const std::lock_guard guard(keptLock);
    for (const auto& [type, state] : kept) states.push_back(state.get());
  }
  for (KeptState* state : states) state->Housekeep();  // requests don't wait for it
}

}  // namespace zolt
