#pragma once

#include <cstdint>

#include "request/wire.h"

namespace zolt {

// Message from the General to its Captains. The data that the client has sent follows.
struct CaptainCommand {
  static constexpr int kTag = 1000;  // in the communicator of all processes
  enum Order : std::int32_t {
    kServe,     // run a request on a free communicator
    kSendRows,  // run a task; see server/fast_path/worker_tasks.h
    kReceiveTable,
    kCancel,  // cancel the last request of a communicator: its client has gone
    kAddCommunicator,
    kDropCommunicator,  // the last one
    kRelease,           // release threads and memory that only a burst of requests has needed
    kEnd,
  };

  Order order;
  std::int32_t communicator = 0;  // index in the pool
  QJPLIM_ACTION header{};
};

}  // namespace zolt
