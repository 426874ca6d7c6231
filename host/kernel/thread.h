// Thread of the host process with an event for its end.
#pragma once

#include <functional>
#include <string>
#include <thread>

#include "host/kernel/event.h"

namespace zolt {

class Thread final : public QJThread {
 public:
  // Throws std::system_error if the system can't create a thread.
  Thread(std::string name, std::function<Status()> body);
  ~Thread() override { thread.join(); }
  QJEvent& Exited() override { return exited; }

 private:
  Event exited;
  std::thread thread;
};

}  // namespace zolt
