// Tasks of the Captains for requests that the General answers alone (see server/fast_path/fast_path.h):
// sending the rows of a small table, and receiving rows of tables that the General has created. Captains
// receive no data from the client.
#pragma once

#include <cstddef>
#include <vector>

#include "request/request.h"
#include "server/captain_command.h"

namespace zolt {

// Returns all rows of the request's table in order. Fails if there is no memory for them or the table is
// being changed.
Status FetchRows(RequestContext& ccx, std::vector<std::byte>& rows);

// Publishes the local tables that the request names in all processes; see server/fast_path/local_tables.h.
Status PublishNamedTables(RequestContext& ccx);
// The same for all local tables, until memory runs out.
void PublishLocalTables(RequestContext& ccx);

// Executes either task in a Captain.
void RunWorkerTask(InstanceState& instance, const CaptainCommand& call, Communicator& grid);

}  // namespace zolt
