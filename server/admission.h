// Limits how many requests run at once. The others wait and get their places in the order in which they came.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "request/request.h"
#include "server/status_block.h"

namespace zolt {

class Admission {
 public:
  // The right to run. It ends with this object, which is empty when the client has gone while it waited.
  struct Leave {
    void operator()(Admission* admission) const { admission->Release(); }
  };
  using Place = std::unique_ptr<Admission, Leave>;

  // The limit may change at any time; it counts from the next place that becomes free.
  Admission(const std::atomic<int>& limit, StatusBlock& shown) : maximum(limit), figures(shown) {}

  Place Enter(const RequestContext& ccx);

  // While a client keeps its request waiting, others may run in its place. The request goes on as soon as the
  // client does, however many run by then: they may wait for what it holds.
  void Lend() { Release(); }
  void TakeBack();

 private:
  struct Waiter {
    std::condition_variable_any called;
    bool isAdmitted = false;
  };

  void Release();
  void Show();

  const std::atomic<int>& maximum;
  StatusBlock& figures;
  std::mutex lock;
  int running = 0;
  std::deque<Waiter*> waiting;
};

}  // namespace zolt
