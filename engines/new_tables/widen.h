// Room for longer texts in a table that is there.
#pragma once

#include <memory>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// The layout of a table whose text columns are at least as long as those of the same names in `texts`, and
// the keys that its partitions have then. It has no rows. `table` itself if its columns are long enough.
SharedTable WidenColumns(const SharedTable& table, const qjVarList& texts);

// Gives a table that nobody sees yet such a layout, and its rows too. Not collective.
Status WidenTable(RequestContext& ccx, ServerTable& table, const qjVarList& texts);

// Brings rows from the layout `from` into that of `table`, which has the same columns and no shorter texts.
// Not collective.
Status FitRows(RequestContext& ccx, const ServerTable& from, const ServerTable& table,
               std::shared_ptr<TableFile>& rows);

}  // namespace zolt
