// The status that every request is answered with, and the message that explains a failure.
#pragma once

#include <cstdint>

#include "host/api/status.h"
#include "request/request.h"

namespace zolt {

// Journals what a failure means for this request, unless something more specific has been said already.
void WriteErrorMessage(RequestContext& ccx, Status status);

// Answers the client. Results follow a success; nothing follows a failure unless the action's client waits
// for it. A request whose handler hasn't answered is answered with the handler's status.
void SendRCAndMessages(RequestContext& ccx, Status status);

// Both. For actions that send more after a failure; returns the status.
Status Answer(RequestContext& ccx, Status status);

// The same with the number of things that follow: none after a failure.
template <typename List>
Status Answer(RequestContext& ccx, Status status, List& list) {
  status = Answer(ccx, status);
  if (status.Failed()) list.clear();
  ccx.client.Write(static_cast<std::int32_t>(list.size()));
  return status;
}

}  // namespace zolt
