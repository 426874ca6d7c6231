// Sort orders of a table that are stored for clients which read the rows page by page.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

namespace zolt {

struct SortOrder;

// Stored as long as the table, or until rows are purged, which the orders would still contain.
class SortOrders {
 public:
  using Order = std::shared_ptr<const SortOrder>;

  std::vector<Order> All() const;  // the latest first
  void Add(Order order);
  void Clear();

 private:
  mutable std::mutex lock;
  std::vector<Order> orders;
};

}  // namespace zolt
