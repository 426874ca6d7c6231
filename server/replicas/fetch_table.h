// Fetches the rows of a table that a replica has created for a client, when the grid itself needs them.
#pragma once

#include <string_view>

#include "request/request.h"

namespace zolt {

// The replica continues to answer queries on the table. Collective.
Status FetchFromReplica(RequestContext& ccx, std::string_view name);

}  // namespace zolt
