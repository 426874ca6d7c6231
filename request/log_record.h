// What the action log will tell about a request beside its header and its body.
#pragma once

#include <chrono>
#include <memory>

#include "request/records.h"

namespace zolt {

struct ZoltLogRecord {
  void Begin(const QJPLIM_ACTION& asReceived);

  std::shared_ptr<const QJPLIM_ACTION> header;  // as it came; a connection without one was no request
  std::chrono::steady_clock::time_point start;
  Text varNames;     // of columns, as the client listed them; each ends with a NUL
  Text formatNames;  // the same for formats
  Text received;     // the action's own parameters as they came
  Text executed;     // and as it worked with them
  Text event;        // what else happened, such as the times that its phases took
};

}  // namespace zolt
