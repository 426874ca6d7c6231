// Passes things on in the order of their numbers, whichever thread brings them first.
#pragma once

#include <cstdint>
#include <functional>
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

  explicit InOrder(Take next) : take(std::move(next)) {}

  // Every number from 0 on comes once.
  Status Add(std::int64_t number, Thing thing) {
    const std::lock_guard guard(lock);
    waiting.emplace(number, std::move(thing));
    while (!waiting.empty() && waiting.begin()->first == expected) {
      Thing first = std::move(waiting.extract(waiting.begin()).mapped());
      ++expected;
      RETURN_IF_FAILED(take(first));
    }
    return {};
  }

 private:
  const Take take;
  std::mutex lock;
  std::map<std::int64_t, Thing> waiting;
  std::int64_t expected = 0;
};

}  // namespace zolt
