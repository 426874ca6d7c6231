// Passes things on in the order of their numbers, whichever thread brings them first.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <mutex>
#include <utility>

#include "host/api/status.h"

namespace zolt {

template <typename Thing>
class InOrder {
 public:
  // Gets one thing at a time.
  using Take = std::function<Status(Thing&)>;

  explicit InOrder(Take next, std::int64_t itsMostWaiting = std::numeric_limits<std::int64_t>::max())
      : take(std::move(next)), mostWaiting(itsMostWaiting) {}

  // Every number from 0 on comes once, unless somebody gives up. Who is too far ahead waits for the others.
  Status Add(std::int64_t number, Thing thing) {
    std::unique_lock guard(lock);
    goesOn.wait(guard, [&] { return number - expected <= mostWaiting || hasFailed; });
    if (hasFailed) return {};  // whoever has failed tells why
    waiting.emplace(number, std::move(thing));
    while (!waiting.empty() && waiting.begin()->first == expected) {
      Thing first = std::move(waiting.extract(waiting.begin()).mapped());
      ++expected;
      RETURN_IF_FAILED(take(first));
    }
    goesOn.notify_all();
    return {};
  }
  // Ends the waiting for those who won't come.
  void GiveUp() {
    const std::lock_guard guard(lock);
    hasFailed = true;
    goesOn.notify_all();
  }

 private:
  const Take take;
  const std::int64_t mostWaiting;
  std::mutex lock;
  std::condition_variable goesOn;
  std::map<std::int64_t, Thing> waiting;
  std::int64_t expected = 0;
  bool hasFailed = false;
};

}  // namespace zolt
