#include "host/api/interruption.h"

#include <atomic>
#include <utility>

namespace zolt {
namespace {

thread_local const Interruption* current = nullptr;

// Small amounts of memory are always granted. As the lists of all partitions and threads together can be
// large, a computation that has taken more than a little requests the sum for all of them.
thread_local std::size_t takenByThread = 0;  // bytes
std::size_t AmountToRequest(std::size_t bytes) {
  constexpr std::size_t kLittle = std::size_t{64} << 10, kMuch = std::size_t{1} << 20;
  static std::atomic<std::size_t> unrequested = 0;
  if (bytes == 0 || bytes >= kMuch) return bytes;
  takenByThread += bytes;
  return (unrequested += bytes) < kMuch || takenByThread < kLittle ? bytes : unrequested.exchange(0);
}

}  // namespace

Interruption::Interruption(Ask itsCheck) : ask(std::move(itsCheck)), outer(std::exchange(current, this)) {
  takenByThread = 0;
}
Interruption::~Interruption() { current = outer; }

void CheckInterruption(std::size_t bytes) {
  if (!current) return;
  const Status reason = current->ask(AmountToRequest(bytes));
  if (reason.Failed()) throw Interrupted{reason};
}

}  // namespace zolt
