// Fast path for queries on small tables: the General of a grid answers them alone, like a server with a
// single process. It has copies of such tables, and makes them when a table is used repeatedly or for a
// model. New tables with models stay in the General for a while: see server/fast_path/local_tables.h.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "request/request.h"
#include "server/fast_path/table_copies.h"

namespace zolt {

// Returns the local table for a request if this process can answer it alone. Otherwise returns null, and sets
// `isWanted` if a local copy should be made. The client has sent its parameters and proved its right.
SharedTable FindLocalTable(RequestContext& ccx, bool& isWanted);

// Answers without the other processes. Returns nothing if they are needed after all, because the client's
// computed columns or the action's parameters require it. Then `readAhead` contains the parameters that have
// been read.
std::optional<Status> AnswerLocally(RequestContext& ccx, const SharedTable& table,
                                    std::vector<std::byte>& readAhead);

// Makes the local copy. If that fails all processes have to answer.
SharedTable CopySmallTable(RequestContext& ccx);

}  // namespace zolt
