// Runs parts of a request in each process independently.
#pragma once

#include <memory>

#include "request/request.h"

namespace zolt {

// A copy of the request that consists of this process only, so that engines work with local data and without
// communication. `ccx` must outlive it.
std::unique_ptr<RequestContext> MakeSingleProcessContext(RequestContext& ccx);

// Whether this process is the last of those that work together, which finds out or replies what the others
// needn't.
inline bool IsLast(RequestContext& ccx) { return ccx.Grid().Rank() == ccx.Grid().Size() - 1; }

}  // namespace zolt
