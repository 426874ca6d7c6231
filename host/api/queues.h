// Items wait in line until somebody takes them. Used by several threads at once.
#pragma once

#include <cstddef>
#include <memory>

namespace zolt {

class QJQueue {
 public:
  virtual ~QJQueue() = default;
  virtual void Enqueue(void* item) = 0;
  virtual void* Dequeue() = 0;  // the one that has waited longest; null when there is none
  virtual std::size_t QueueCount() const = 0;
};

std::unique_ptr<QJQueue> CreateQueue();

}  // namespace zolt
