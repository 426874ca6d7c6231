#pragma once

#include <cstdint>

#include "request/wire.h"

namespace zolt {

// What the General tells its Captains. What it has heard from the client follows.
struct Call {
  static constexpr int kTag = 1000;  // in the world of all processes
  enum Order : std::int32_t {
    kServe,     // a request on a line that was free
    kGiveRows,  // the same for errands; see server/errands.h
    kTakeTable,
    kAbandon,  // the latest request on a line: nobody wants its answer
    kAddLine,
    kDropLine,  // the last one
    kGiveBack,  // what a burst of requests has needed
    kEnd,
  };

  Order order;
  std::int32_t line = 0;
  QJPLIM_ACTION header{};
};

}  // namespace zolt
