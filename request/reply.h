// Replies to requests: the status, and the message that explains a failure.
#pragma once

#include <cstdint>

#include "host/api/status.h"
#include "request/request.h"

namespace zolt {

// Journals an explanation of the failure, unless a more specific message has been journaled already.
void WriteErrorMessage(RequestContext& ccx, Status status);

// Sends status and message to the client. Results follow a success; after a failure nothing follows, except
// for actions whose clients expect it. If an action sends no reply, the server replies with the status that
// the action returns.
void SendRCAndMessages(RequestContext& ccx, Status status);

// Calls both and returns the status. For actions that send more after a failure.
Status SendStatus(RequestContext& ccx, Status status);

// The same, followed by the number of elements that are sent next: 0 after a failure.
template <typename List>
Status SendStatus(RequestContext& ccx, Status status, List& list) {
  status = SendStatus(ccx, status);
  if (status.Failed()) list.clear();
  ccx.client.Write(static_cast<std::int32_t>(list.size()));
  return status;
}

}  // namespace zolt
