// Runs parts of a request in each process independently.
#pragma once

#include <memory>

#include "request/request.h"

namespace zolt {

// A copy of the request that consists of this process only, so that engines work with local data and without
// communication. `ccx` must outlive it.
std::unique_ptr<RequestContext> MakeSingleProcessContext(RequestContext& ccx);

// Whether this is the last process of the request: the one that talks to the client.
inline bool IsLast(RequestContext& ccx) { return ccx.Grid().Rank() == ccx.Grid().Size() - 1; }

}  // namespace zolt
