/*
 * Lets running code ask whether it should stop, for example before it allocates memory. Each
 * Interruption becomes the current one of its thread and restores the outer one when destroyed, so
 * they must end in reverse order. CheckInterruption asks the innermost and throws if the answer is
 * a failure.
 */
#include "host/api/interruption.h"

#include <utility>

#include "host/api/small_amounts.h"

namespace zolt {
namespace {

thread_local const Interruption* current = nullptr;

thread_local SmallAmounts ownAmounts;
thread_local SmallAmounts* sharedAmounts = nullptr;

}  // namespace

SmallAmounts& SmallAmountsOfThread() { return sharedAmounts ? *sharedAmounts : ownAmounts; }

SharedSmallAmounts::SharedSmallAmounts(SmallAmounts& shared) : outer(std::exchange(sharedAmounts, &shared)) {}
SharedSmallAmounts::~SharedSmallAmounts() { sharedAmounts = outer; }

Status SmallAmounts::Request(std::size_t bytes, const std::function<Status(std::size_t bytes)>& ask) {
  constexpr std::int64_t kMuch = 1 << 20, kFree = 2 * kMuch;
  if (bytes >= kMuch || (unrequested += static_cast<std::int64_t>(bytes)) < kFree) return ask(bytes);
  // Several threads may request it at the same time. This leaves room for what they allocate besides.
  const Status status = ask(kMuch + bytes);
  // Starting from zero, four requests of 512 KiB reach 2 MiB, and the fourth asks for 1.5 MiB. The
  // count then returns to 1 MiB. After a failure it stays, so the next small request asks for the
  // larger amount again.
  if (status.Ok()) unrequested = kFree - kMuch;
  return status;
}

Interruption::Interruption(Ask itsCheck) : ask(std::move(itsCheck)), outer(std::exchange(current, this)) {
  // Only the outermost one starts a new count; nested ones continue it.
  if (!outer) ownAmounts.Forget();
}
Interruption::~Interruption() { current = outer; }

void CheckInterruption(std::size_t bytes) {
  if (!current) return;
  const Status reason = bytes == 0 ? current->ask(0) : SmallAmountsOfThread().Request(bytes, current->ask);
  if (reason.Failed()) throw Interrupted{reason};
}

}  // namespace zolt
