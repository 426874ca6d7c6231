// Limits the number of concurrent requests. Further requests wait and are admitted in the order of their
// arrival.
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
  struct Releaser {
    void operator()(Admission* admission) const { admission->Release(); }
  };
  // Permission to run until this object is destroyed. Null if the client has gone while it was waiting.
  using Place = std::unique_ptr<Admission, Releaser>;

  // `limit` may change at any time, which affects the next admission.
  Admission(const std::atomic<int>& limit, StatusBlock& shown) : maximum(limit), figures(shown) {}

  // Waits until the request may run.
  Place Enter(const RequestContext& ccx);

  // While a request waits for its client, another request can run in its place. It continues as soon as the
  // client does, even if the limit is exceeded, because other requests may wait for what it holds.
  void Suspend() { Release(); }
  void Resume();

 private:
  // A request that waits for its admission.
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
