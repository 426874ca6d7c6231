// What the Captains do for a request that the General answers alone; see server/at_hand.h. They give it the
// rows of a small table, and take those of the tables that it has made. They hear nothing of the client.
#pragma once

#include <cstddef>
#include <vector>

#include "request/request.h"
#include "server/call.h"

namespace zolt {

// All rows of the request's table, in their order. Fails when there is no memory for them, or the table is
// being changed.
Status FetchRows(RequestContext& ccx, std::vector<std::byte>& rows);

// Those of request/lone_tables.h become tables of all processes: the ones that the request can't do without,
// and as many as there is room for.
Status HandOverNamedTables(RequestContext& ccx);
void HandOverTables(RequestContext& ccx);

// The part of a Captain in both.
void RunErrand(InstanceState& instance, const Call& call, Communicator& grid);

}  // namespace zolt
