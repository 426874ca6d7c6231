// Write access to what a request has received and may see. Only code that receives requests or checks rights
// includes this file, before the action begins, and tests. To change the behaviour of an engine, actions use
// its parameters instead.
#pragma once

#include "request/action.h"
#include "request/body.h"
#include "request/request.h"

namespace zolt {

// The data behind the constant references in RequestContext.
struct RequestTerms {
  RequestTerms() { work.wantsComputed = std::make_shared<std::atomic<bool>>(false); }

  const Action* action = &kUnknownAction;  // selected by the header
  QJPLIM_ACTION header{};
  RequestBody body;
  Work work;
  bool isWelcome = false;                 // the client has been told to continue
  std::optional<std::uint64_t> shownKey;  // the last key that the client has proved
};

inline RequestTerms& TermsOf(RequestContext& ccx) { return *ccx.terms; }

}  // namespace zolt
