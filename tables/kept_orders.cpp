/*
 * Keeps shared orders behind one mutex; readers get a copy, which stays valid after Clear.
 */
#include "tables/kept_orders.h"

#include <utility>

namespace zolt {

std::vector<KeptOrders::Order> KeptOrders::All() const {
  const std::lock_guard guard(lock);
  return orders;
}

void KeptOrders::Add(Order order) {
  const std::lock_guard guard(lock);
  orders.insert(orders.begin(), std::move(order));
}

void KeptOrders::Clear() {
  // Must be declared before the guard, since locals are destroyed in reverse order.
  std::vector<Order> cleared;  // freed after the lock is released
  const std::lock_guard guard(lock);
  cleared.swap(orders);
}

}  // namespace zolt
