#pragma once

#include "engines/new_tables/copy.h"
#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

// "Compress": the size of a table with and without compression. `written` is the name of the table that
// contains the rows now.
QJTable CompressTable(const RequestContext& ccx, TextView written, const TableSize& size);

}  // namespace zolt
