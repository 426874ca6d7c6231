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
  (entry->sendAway ? strangers.bytes : strangers.leavingBytes) -= entry->bytes;
  if (strangers.visitors.remove(entry) > 0) strangers.CallNextVisitor();
  entry->sendAway ? strangers.here.erase(entry) : strangers.leaving.erase(entry);
  strangers.left.notify_all();
}

void Strangers::Stay::Take(std::size_t more) {
  constexpr std::size_t kLittle = 64 * 1024;
  constexpr std::chrono::milliseconds kSoon{500};
  std::unique_lock guard(strangers.lock);
  if (!entry->sendAway) return;
  entry->bytes += more;
  strangers.bytes += more;
  while (strangers.bytes > kMostBytes) strangers.SendAway(strangers.here.begin());
  if (more <= kLittle) return;
  // Those who have been sent away still hold what they had.
  strangers.left.wait_for(guard, kSoon, [this] {
    return !entry->sendAway || strangers.bytes + strangers.leavingBytes <= kMostBytes;
  });
}

bool Strangers::Stay::VisitWorkers(const std::stop_token& gone) {
  std::condition_variable_any called;
  std::unique_lock guard(strangers.lock);
  strangers.waiting.push_front(&called);
  const auto isFirst = [&] { return strangers.waiting.front() == &called; };
  const auto isNext = [&] { return isFirst() && strangers.visitors.size() < kMostVisitors; };
  while (!isNext() && !gone.stop_requested()) {
    if (isFirst()) {
      called.wait_until(guard, gone, strangers.EndLongVisit(), isNext);
    } else {
      called.wait(guard, gone, isFirst);
    }
  }
  strangers.waiting.remove(&called);
  const bool comes = !gone.stop_requested();
  if (comes) {
    entry->visitBegin = Clock::now();
    strangers.visitors.push_back(entry);
  }
  strangers.CallNextVisitor();
  return comes;
}

bool Strangers::SendFirstAway() {
  const std::lock_guard guard(lock);
  if (here.empty()) return false;
  SendAway(here.begin());
  return true;
}

Strangers::Clock::time_point Strangers::EndLongVisit() {
  const Entries::iterator first = visitors.front();
  const Clock::time_point end = first->visitBegin + kVisit;
  if (first->sendAway && end <= Clock::now()) SendAway(first);
  return first->sendAway ? end : Clock::now() + kVisit;  // its place will be free in a moment
}

void Strangers::CallNextVisitor() {
  if (!waiting.empty()) waiting.front()->notify_one();
}

void Strangers::SendAway(Entries::iterator first) {
  bytes -= first->bytes;
  leavingBytes += first->bytes;
  std::exchange(first->sendAway, nullptr)();
  leaving.splice(leaving.end(), here, first);
}

}  // namespace zolt
