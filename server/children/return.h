// Brings the rows of a table back that a child has made for a client, when the grid needs them itself.
#pragma once

#include <string_view>

#include "request/request.h"

namespace zolt {

// The child goes on answering for the table. Collective.
Status BringBack(RequestContext& ccx, std::string_view name);

}  // namespace zolt
