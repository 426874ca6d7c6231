#include "host/api/interruption.h"

#include <atomic>
#include <utility>

namespace zolt {
namespace {

thread_local const Interruption* current = nullptr;

// Nobody is refused a little, but the lists of all partitions and threads together are much. Work that has
// taken more than a little asks for what all have taken.
thread_local std::size_t takenByWork = 0;  // bytes
std::size_t WorthAsking(std::size_t bytes) {
  constexpr std::size_t kLittle = std::size_t{1} << 20, kMostUnasked = 4 * kLittle;
  static std::atomic<std::size_t> unasked = 0;
  if (bytes == 0 || bytes >= kLittle) return bytes;
  takenByWork += bytes;
  if ((unasked += bytes) < kMostUnasked || takenByWork < kLittle) return bytes;
  unasked = 0;
  return kMostUnasked;
}

}  // namespace

Interruption::Interruption(Ask whom) : ask(std::move(whom)), outer(std::exchange(current, this)) {
  takenByWork = 0;
}
Interruption::~Interruption() { current = outer; }

void CheckInterruption(std::size_t bytes) {
  if (!current) return;
  const Status reason = current->ask(WorthAsking(bytes));
  if (reason.Failed()) throw Interrupted{reason};
}

}  // namespace zolt
