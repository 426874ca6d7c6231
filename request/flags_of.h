// The flags of a request, for those who read nothing else of its header.
#pragma once

#include <cstdint>

#include "host/api/status.h"
#include "request/flags.h"

namespace zolt {

class RequestContext;

std::uint32_t Flags(const RequestContext& ccx);   // as in flag::
std::uint32_t Flags2(const RequestContext& ccx);  // as in flag2::

// For actions that have one answer for all rows: whoever asks about groups would take it for theirs.
// Journaled.
Status RefuseGroups(const RequestContext& ccx);

}  // namespace zolt
