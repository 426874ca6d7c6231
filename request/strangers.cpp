#include "request/strangers.h"

#include <utility>

namespace zolt {

Strangers::Stay::Stay(Strangers& others, std::function<void()> disconnect)
    : strangers(others), entry([&] {
        const std::lock_guard guard(others.lock);
        return others.connected.insert(others.connected.end(), {std::move(disconnect)});
      }()) {}

Strangers::Stay::~Stay() {
  const std::lock_guard guard(strangers.lock);
  (entry->disconnect ? strangers.bytes : strangers.disconnectedBytes) -= entry->bytes;
  if (strangers.admitted.remove(entry) > 0) strangers.AdmitNext();
  entry->disconnect ? strangers.connected.erase(entry) : strangers.disconnected.erase(entry);
  strangers.memoryFreed.notify_all();
}

void Strangers::Stay::Take(std::size_t more) {
  constexpr std::size_t kLittle = 64 * 1024;
  constexpr std::chrono::milliseconds kSoon{500};
  std::unique_lock guard(strangers.lock);
  if (!entry->disconnect) return;
  entry->bytes += more;
  strangers.bytes += more;
  while (strangers.bytes > kMostBytes) strangers.Disconnect(strangers.connected.begin());
  if (more <= kLittle) return;
  // Disconnected clients hold their memory until their requests have ended.
  strangers.memoryFreed.wait_for(guard, kSoon, [this] {
    return !entry->disconnect || strangers.bytes + strangers.disconnectedBytes <= kMostBytes;
  });
}

bool Strangers::Stay::VisitWorkers(const std::stop_token& gone) {
  std::condition_variable_any called;
  std::unique_lock guard(strangers.lock);
  strangers.waiting.push_front(&called);
  const auto isFirst = [&] { return strangers.waiting.front() == &called; };
  const auto isNext = [&] { return isFirst() && strangers.admitted.size() < kMostVisitors; };
  while (!isNext() && !gone.stop_requested()) {
    if (isFirst()) {
      called.wait_until(guard, gone, strangers.CancelLongVisit(), isNext);
    } else {
      called.wait(guard, gone, isFirst);
    }
  }
  strangers.waiting.remove(&called);
  const bool isAdmitted = !gone.stop_requested();
  if (isAdmitted) {
    entry->admittedAt = Clock::now();
    strangers.admitted.push_back(entry);
  }
  strangers.AdmitNext();
  return isAdmitted;
}

bool Strangers::SendFirstAway() {
  const std::lock_guard guard(lock);
  if (connected.empty()) return false;
  Disconnect(connected.begin());
  return true;
}

Strangers::Clock::time_point Strangers::CancelLongVisit() {
  const Entries::iterator first = admitted.front();
  const Clock::time_point end = first->admittedAt + kVisit;
  if (first->disconnect && end <= Clock::now()) Disconnect(first);
  return first->disconnect ? end : Clock::now() + kVisit;  // the place becomes free in a moment
}

void Strangers::AdmitNext() {
  if (!waiting.empty()) waiting.front()->notify_one();
}

void Strangers::Disconnect(Entries::iterator first) {
  bytes -= first->bytes;
  disconnectedBytes += first->bytes;
  std::exchange(first->disconnect, nullptr)();
  disconnected.splice(disconnected.end(), connected, first);
}

}  // namespace zolt
