// Access to the flags of a request for code that needs nothing else of its header.
#pragma once

#include <cstdint>

#include "host/api/status.h"
#include "request/flags.h"

namespace zolt {

class RequestContext;

std::uint32_t Flags(const RequestContext& ccx);   // bits of namespace flag
std::uint32_t Flags2(const RequestContext& ccx);  // bits of namespace flag2

// Fails, journaled, if the client asks for groups. For actions with one result for all rows, which clients
// would mistake for results by group.
Status RefuseGroups(const RequestContext& ccx);

}  // namespace zolt
