// A thread-safe FIFO queue.
#pragma once

#include <cstddef>
#include <memory>

namespace zolt {

class QJQueue {
 public:
  virtual ~QJQueue() = default;
  virtual void Enqueue(void* item) = 0;
  virtual void* Dequeue() = 0;  // the oldest item; null if the queue is empty
  virtual std::size_t QueueCount() const = 0;
};

std::unique_ptr<QJQueue> CreateQueue();

}  // namespace zolt
