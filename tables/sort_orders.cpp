/*
 * Keeps shared sort orders in a list behind a mutex. Readers get a copy of it, so Clear takes no
 * order away from them.
 */
#include "tables/sort_orders.h"

#include <utility>

namespace zolt {

std::vector<SortOrders::Order> SortOrders::All() const {
  const std::lock_guard guard(lock);
  return orders;
}

void SortOrders::Add(Order order) {
  const std::lock_guard guard(lock);
  orders.insert(orders.begin(), std::move(order));
}

void SortOrders::Clear() {
  std::vector<Order> cleared;  // freed after the lock is released
  const std::lock_guard guard(lock);
  cleared.swap(orders);
}

}  // namespace zolt
