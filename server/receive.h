// Reads the parts of a request that precede the parameters of its action.
#pragma once

#include "request/request.h"

namespace zolt {

// Reads the header and what the process with the client needs before anything else: the representation, the
// comment and the signature.
Status ReceiveHeader(RequestContext& ccx);
// Sets the header of a request that doesn't come from a client of this process.
void TakeHeader(RequestContext& ccx, const QJPLIM_ACTION& header);

// Reads the texts and lists that all actions have in common. Collective.
Status ReceiveWhereAndStuff(RequestContext& ccx);

}  // namespace zolt
