// The flags of a request, for those who read nothing else of its header.
#pragma once

#include <cstdint>

#include "request/flags.h"

namespace zolt {

class RequestContext;

std::uint32_t Flags(const RequestContext& ccx);   // as in flag::
std::uint32_t Flags2(const RequestContext& ccx);  // as in flag2::

}  // namespace zolt
