// Reads a table that a client sends: first what it is, then its rows, block after block.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Fills in all but the name, the keys and the owner. Without the rows that the client's clause leaves out.
// `few` gets those of a small table where others keep them; none if they may have another order there.
Status ReceiveTableData(RequestContext& ccx, const std::shared_ptr<ServerTable>& table,
                        std::vector<std::byte>& few);

}  // namespace zolt
