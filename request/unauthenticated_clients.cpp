/*
 * Keeps an entry for each registered client in one of two lists with separate byte totals, and
 * limits both memory and the number of requests admitted at once. Take() counts memory and, above
 * the limit, moves the oldest entries from `connected` to `disconnected`, where they stay until
 * their Registration ends. AwaitAdmission() queues requests; the front one also watches the
 * deadline of the oldest admitted one. One mutex guards this state, and the private methods expect
 * it to be held.
 */
#include "request/unauthenticated_clients.h"

#include <utility>

namespace zolt {

UnauthenticatedClients::Registration::Registration(UnauthenticatedClients& itsClients,
                                                   std::function<void()> disconnect)
    : unauthenticated(itsClients), entry([&] {
        const std::lock_guard guard(itsClients.lock);
        return itsClients.connected.insert(itsClients.connected.end(), {std::move(disconnect)});
      }()) {}

UnauthenticatedClients::Registration::~Registration() {
  const std::lock_guard guard(unauthenticated.lock);
  (entry->disconnect ? unauthenticated.bytes : unauthenticated.disconnectedBytes) -= entry->bytes;
  // An admitted entry gives its place back here, so the first waiter has to be woken.
  if (unauthenticated.admitted.remove(entry) > 0) unauthenticated.AdmitNext();
  entry->disconnect ? unauthenticated.connected.erase(entry) : unauthenticated.disconnected.erase(entry);
  unauthenticated.memoryFreed.notify_all();
}

void UnauthenticatedClients::Registration::Take(std::size_t more) {
  constexpr std::size_t kLittle = 64 * 1024;
  constexpr std::chrono::milliseconds kSoon{500};
  std::unique_lock guard(unauthenticated.lock);
  if (!entry->disconnect) return;
  entry->bytes += more;
  // This total covers connected clients only, so above the limit there is at least one to
  // disconnect. It can be this client itself.
  unauthenticated.bytes += more;
  while (unauthenticated.bytes > kMostBytes) unauthenticated.Disconnect(unauthenticated.connected.begin());
  if (more <= kLittle) return;
  // Disconnected clients hold their memory until their requests have ended.
  unauthenticated.memoryFreed.wait_for(guard, kSoon, [this] {
    return !entry->disconnect || unauthenticated.bytes + unauthenticated.disconnectedBytes <= kMostBytes;
  });
}

bool UnauthenticatedClients::Registration::AwaitAdmission(const std::stop_token& gone) {
  std::condition_variable_any called;
  std::unique_lock guard(unauthenticated.lock);
  unauthenticated.waiting.push_front(&called);
  const auto isFirst = [&] { return unauthenticated.waiting.front() == &called; };
  const auto isNext = [&] { return isFirst() && unauthenticated.admitted.size() < kMostAdmitted; };
  while (!isNext() && !gone.stop_requested()) {
    // Being first but not next means that all places are taken, so CancelOverdueRequest() finds an
    // admitted entry.
    if (isFirst()) {
      called.wait_until(guard, gone, unauthenticated.CancelOverdueRequest(), isNext);
    } else {
      called.wait(guard, gone, isFirst);
    }
  }
  // `called` lives on this stack, so its pointer must leave the list before the return.
  unauthenticated.waiting.remove(&called);
  const bool isAdmitted = !gone.stop_requested();
  if (isAdmitted) {
    entry->admittedAt = Clock::now();
    unauthenticated.admitted.push_back(entry);
  }
  // The new front waiter may find another free place, or else has to start watching the deadline.
  unauthenticated.AdmitNext();
  return isAdmitted;
}

bool UnauthenticatedClients::DisconnectFirst() {
  const std::lock_guard guard(lock);
  if (connected.empty()) return false;
  Disconnect(connected.begin());
  return true;
}

UnauthenticatedClients::Clock::time_point UnauthenticatedClients::CancelOverdueRequest() {
  const Entries::iterator first = admitted.front();
  const Clock::time_point end = first->admittedAt + kMaxAdmission;
  if (first->disconnect && end <= Clock::now()) Disconnect(first);
  return first->disconnect ? end : Clock::now() + kMaxAdmission;  // the place becomes free in a moment
}

void UnauthenticatedClients::AdmitNext() {
  if (!waiting.empty()) waiting.front()->notify_one();
}

void UnauthenticatedClients::Disconnect(Entries::iterator first) {
  bytes -= first->bytes;
  disconnectedBytes += first->bytes;
  // Runs with the lock held, so the callback must not call methods that lock this object. The
  // splice below keeps the iterators in registrations and in `admitted` valid.
  std::exchange(first->disconnect, nullptr)();
  disconnected.splice(disconnected.end(), connected, first);
}

}  // namespace zolt
