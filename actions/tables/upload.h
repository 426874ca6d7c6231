// Reads a table that a client sends: first what it is, then its rows, block after block.
#pragma once

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Fills in all but the name, the keys and the owner.
Status ReceiveTableData(RequestContext& ccx, ServerTable& table);

}  // namespace zolt
