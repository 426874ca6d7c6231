// Passes items to a consumer in the order of their numbers, regardless of which thread adds them first.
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

template <typename Item>
class ReorderBuffer {
 public:
  // Called with one item at a time.
  using Take = std::function<Status(Item&)>;

  explicit ReorderBuffer(Take next, std::int64_t itsMostWaiting = std::numeric_limits<std::int64_t>::max())
      : take(std::move(next)), mostWaiting(itsMostWaiting) {}

  // Adds an item. Every number from 0 on must be added once, unless GiveUp is called. Blocks while the item
  // is more than `itsMostWaiting` numbers ahead.
  Status Add(std::int64_t number, Item thing) {
    std::unique_lock guard(lock);
    changed.wait(guard, [&] { return number - expected <= mostWaiting || hasFailed; });
    if (hasFailed) return {};  // the thread that has failed reports the reason
    waiting.emplace(number, std::move(thing));
    while (!waiting.empty() && waiting.begin()->first == expected) {
      Item first = std::move(waiting.extract(waiting.begin()).mapped());
      ++expected;
      RETURN_IF_FAILED(take(first));
    }
    changed.notify_all();
    return {};
  }
  // Releases all waiting threads if some items won't be added.
  void GiveUp() {
    const std::lock_guard guard(lock);
    hasFailed = true;
    changed.notify_all();
  }

 private:
  const Take take;
  const std::int64_t mostWaiting;
  std::mutex lock;
  std::condition_variable changed;
  std::map<std::int64_t, Item> waiting;
  std::int64_t expected = 0;
  bool hasFailed = false;
};

}  // namespace zolt
