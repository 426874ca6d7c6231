// What the request log reports about a request besides its header and its body.
#pragma once

#include <chrono>
#include <memory>

#include "request/records.h"

namespace zolt {

struct ZoltLogRecord {
  // Called when the header of the request has arrived.
  void Begin(const QJPLIM_ACTION& asReceived);

  std::shared_ptr<const QJPLIM_ACTION> header;  // as received; null if the connection sent no request
  std::chrono::steady_clock::time_point start;
  Text varNames;     // names of columns as listed by the client, each terminated by NUL
  Text formatNames;  // the same for formats
  Text received;     // the action's own parameters as received
  Text executed;     // and as they were after the action had adjusted them
  Text event;        // further information, such as the duration of the action's phases
};

}  // namespace zolt
