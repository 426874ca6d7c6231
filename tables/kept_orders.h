// Orders of a table's rows that it keeps for clients who turn pages.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

namespace zolt {

struct KeptOrder;

// Each order holds the rows as they were when it was made, so it goes when nobody has used it for long, or
// when others need the memory.
class KeptOrders {
 public:
  using Order = std::shared_ptr<const KeptOrder>;

  std::vector<Order> All() const;  // the newest first
  void Add(Order order);
  void Use(const Order& order);  // its time begins again
  // Those that nobody has used since that date-time.
  bool HasUnused(double since) const;
  bool ForgetUnused(double since);  // whether there were any

 private:
  struct Entry {
    Order order;
    double lastUsed;
  };

  mutable std::mutex lock;  // never held for long, so whoever needs memory may wait for it
  std::vector<Entry> entries;
};

}  // namespace zolt
