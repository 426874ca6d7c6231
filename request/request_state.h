// Write access to what a request has received and may see. Only code that receives requests or checks rights
// includes this file, before the action begins, and tests. To change the behaviour of an engine, actions use
// its parameters instead.
#pragma once

#include "request/action.h"
#include "request/body.h"
#include "request/request.h"

namespace zolt {

struct IdentityKey;

// The data behind the constant references in RequestContext.
struct RequestState {
  RequestState() { visible.needsComputedColumns = std::make_shared<std::atomic<bool>>(false); }

  // Of RunningRequests: set when the header has arrived, and destroyed after everything else.
  std::shared_ptr<void> running{};
  const Action* action = &kUnknownAction;  // selected by the header
  QJPLIM_ACTION header{};
  RequestBody body;
  VisibleTable visible;
  bool mayContinue = false;                        // the client has been told to continue
  std::vector<std::uint64_t> provedKeys;           // that the client has proved
  std::shared_ptr<const IdentityKey> identityKey;  // of another client; see request/client_identity.h
};

inline RequestState& MutableStateOf(RequestContext& ccx) { return *ccx.state; }

}  // namespace zolt
