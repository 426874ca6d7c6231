#include "request/strangers.h"

#include <utility>

namespace zolt {

Strangers::Stay::Stay(Strangers& others, std::function<void()> sendAway)
    : strangers(others), entry([&] {
        const std::lock_guard guard(others.lock);
        return others.here.insert(others.here.end(), {std::move(sendAway)});
      }()) {}

Strangers::Stay::~Stay() {
  const std::lock_guard guard(strangers.lock);
  strangers.bytes -= entry->bytes;
  entry->sendAway ? strangers.here.erase(entry) : strangers.leaving.erase(entry);
}

void Strangers::Stay::Take(std::size_t more) {
  const std::lock_guard guard(strangers.lock);
  if (!entry->sendAway) return;
  entry->bytes += more;
  strangers.bytes += more;
  while (strangers.bytes > kMostBytes) strangers.SendAway(strangers.here.begin());
}

bool Strangers::SendFirstAway() {
  const std::lock_guard guard(lock);
  if (here.empty()) return false;
  SendAway(here.begin());
  return true;
}

void Strangers::SendAway(Entries::iterator first) {
  bytes -= std::exchange(first->bytes, 0);
  std::exchange(first->sendAway, nullptr)();
  leaving.splice(leaving.end(), here, first);
}

}  // namespace zolt
