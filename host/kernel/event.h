// Event that threads wait for, with a status.
#pragma once

#include <condition_variable>
#include <mutex>

#include "host/api/kernel.h"

namespace zolt {

class Event final : public QJEvent {
 public:
  void Reset() override;
  void Post(Status posted) override;
  bool IsPosted() const override;
  Status Wait(Milliseconds limit) override;

 private:
  mutable std::mutex lock;
  std::condition_variable changed;
  bool isPosted = false;
  Status status;
};

}  // namespace zolt
