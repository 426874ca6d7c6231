// Receives a table from a client: its definition, then its rows in blocks.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Fills in everything except name, keys and owner. Excludes rows that the client's clause doesn't match. For
// a small table whose rows are stored in other processes, `copy` gets these rows, too, unless their order
// there can differ.
Status ReceiveTableData(RequestContext& ccx, const std::shared_ptr<ServerTable>& table,
                        std::vector<std::byte>& copy);

}  // namespace zolt
