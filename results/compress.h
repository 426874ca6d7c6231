#pragma once

#include "engines/new_tables/copy.h"
#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

// "Compress", which tells how large a table is and would be. `written` is the table that holds the rows now.
QJTable CompressTable(const RequestContext& ccx, TextView written, const TableSize& size);

}  // namespace zolt
