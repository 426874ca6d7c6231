// What a client sends before the parameters of its action.
#pragma once

#include "request/request.h"

namespace zolt {

// The header, and what the process that talks to the client needs before anything else: the descriptor, the
// comment and the signature.
Status ReceiveHeader(RequestContext& ccx);
// The header of a request that no client sends here.
void TakeHeader(RequestContext& ccx, const QJPLIM_ACTION& header);

// The texts and lists that any action may have. Collective.
Status ReceiveWhereAndStuff(RequestContext& ccx);

}  // namespace zolt
