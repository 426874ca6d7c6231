/*
 * Keeps untyped pointers first in, first out behind the QJQueue interface, with one mutex held
 * during each operation; it never frees what they point to.
 */
#include <deque>
#include <mutex>

#include "host/api/queues.h"

namespace zolt {
namespace {

class Queue final : public QJQueue {
 public:
  void Enqueue(void* item) override {
    const std::lock_guard held(lock);
    items.push_back(item);
  }
  void* Dequeue() override {
    const std::lock_guard held(lock);
    // Doesn't wait for an item; a null that was enqueued looks the same.
    if (items.empty()) return nullptr;
    void* const oldest = items.front();
    items.pop_front();
    return oldest;
  }
  std::size_t QueueCount() const override {
    const std::lock_guard held(lock);
    return items.size();
  }

 private:
  mutable std::mutex lock;
  std::deque<void*> items;
};

}  // namespace

std::unique_ptr<QJQueue> CreateQueue() { return std::make_unique<Queue>(); }

}  // namespace zolt
