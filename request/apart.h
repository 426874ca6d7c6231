// Parts of a request that processes carry out each by itself.
#pragma once

#include <memory>

#include "request/request.h"

namespace zolt {

// The same request without the other processes: engines that get it work with what is here, and whoever of a
// grid has it is the one who searches. `ccx` must outlive it.
std::unique_ptr<RequestContext> StepAside(RequestContext& ccx);

// Whether this process is the one that searches or tells: the last of those that work together.
inline bool IsLast(RequestContext& ccx) { return ccx.Grid().Rank() == ccx.Grid().Size() - 1; }

}  // namespace zolt
