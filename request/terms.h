// Writes down what a request has brought and what it may see. Only those who receive it or decide on its
// rights include this, before its action begins, and tests. An action that wants an engine to work otherwise
// tells it by parameters.
#pragma once

#include "request/action.h"
#include "request/body.h"
#include "request/request.h"

namespace zolt {

// What a request has brought, and the table that it may work on.
struct RequestTerms {
  RequestTerms() { work.wantsComputed = std::make_shared<std::atomic<bool>>(false); }

  const Action* action = &kUnknownAction;  // that the header asks for
  QJPLIM_ACTION header{};
  RequestBody body;
  Work work;
  bool isWelcome = false;                 // the client has been told already that he may go on
  std::optional<std::uint64_t> shownKey;  // by which he has proved his last right
};

inline RequestTerms& TermsOf(RequestContext& ccx) { return *ccx.terms; }

}  // namespace zolt
