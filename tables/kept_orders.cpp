#include "tables/kept_orders.h"

#include <algorithm>
#include <utility>

#include "runtime/process/clock.h"

namespace zolt {

std::vector<KeptOrders::Order> KeptOrders::All() const {
  const std::lock_guard guard(lock);
  std::vector<Order> all;
  for (const Entry& entry : entries) all.push_back(entry.order);
  return all;
}

void KeptOrders::Add(Order order) {
  const std::lock_guard guard(lock);
  entries.insert(entries.begin(), {std::move(order), SteadyTime()});
}

void KeptOrders::Use(const Order& order) {
  const std::lock_guard guard(lock);
  const auto used = std::ranges::find(entries, order, &Entry::order);
  if (used != entries.end()) used->lastUsed = SteadyTime();
}

bool KeptOrders::HasUnused(double since) const {
  const std::lock_guard guard(lock);
  return std::ranges::any_of(entries, [since](const Entry& entry) { return entry.lastUsed < since; });
}

bool KeptOrders::ForgetUnused(double since) {
  std::vector<Entry> forgotten;  // whose rows go after the lock
  const std::lock_guard guard(lock);
  const auto isUsed = [since](const Entry& entry) { return entry.lastUsed >= since; };
  const auto first = std::stable_partition(entries.begin(), entries.end(), isUsed);
  forgotten.assign(std::make_move_iterator(first), std::make_move_iterator(entries.end()));
  entries.erase(first, entries.end());
  return !forgotten.empty();
}

}  // namespace zolt
