// Orders of a table's rows that it keeps for clients who turn pages.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

namespace zolt {

struct KeptOrder;

// They live as long as the table, or until some of its rows are purged, which they would go on to show.
class KeptOrders {
 public:
  using Order = std::shared_ptr<const KeptOrder>;

  std::vector<Order> All() const;  // the newest first
  void Add(Order order);
  void Clear();

 private:
  mutable std::mutex lock;
  std::vector<Order> orders;
};

}  // namespace zolt
