#include "host/api/interruption.h"

#include <utility>

namespace zolt {
namespace {

thread_local const Interruption* current = nullptr;

}  // namespace

Interruption::Interruption(Ask whom) : ask(std::move(whom)), outer(std::exchange(current, this)) {}
Interruption::~Interruption() { current = outer; }

void CheckInterruption(std::size_t bytes) {
  if (!current) return;
  const Status reason = current->ask(bytes);
  if (reason.Failed()) throw Interrupted{reason};
}

}  // namespace zolt
