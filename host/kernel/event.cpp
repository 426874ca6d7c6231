#include "host/kernel/event.h"

namespace zolt {

void Event::Reset() {
  const std::lock_guard guard(lock);
  isPosted = false;
}

void Event::Post(Status posted) {
  // Notified under the lock: a waiter may destroy the event as soon as it gets the lock.
  const std::lock_guard guard(lock);
  status = posted;
  isPosted = true;
  changed.notify_all();
}

bool Event::IsPosted() const {
  const std::lock_guard guard(lock);
  return isPosted;
}

Status Event::Wait(Milliseconds limit) {
  std::unique_lock guard(lock);
  const auto posted = [this] { return isPosted; };
  if (limit == kNoLimit)
    changed.wait(guard, posted);
  else if (!changed.wait_for(guard, limit, posted))
    return QJ_E_WAIT_TIMEOUT;
  return status;
}

}  // namespace zolt
