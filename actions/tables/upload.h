// Reads a table that a client sends: first what it is, then its rows, block after block.
#pragma once

#include <memory>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Fills in all but the name, the keys and the owner. Without the rows that the client's clause leaves out.
Status ReceiveTableData(RequestContext& ccx, const std::shared_ptr<ServerTable>& table);

}  // namespace zolt
