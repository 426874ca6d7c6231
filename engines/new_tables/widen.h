// Extends the text columns of an existing table.
#pragma once

#include <memory>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Returns a table without rows whose text columns are at least as long as those with the same names in
// `texts`, and whose partition keys are converted. Returns `table` itself if its columns are long enough.
SharedTable WidenColumns(const SharedTable& table, const qjVarList& texts);

// Converts an unpublished table and its rows to such a layout. Not collective.
Status WidenTable(RequestContext& ccx, ServerTable& table, const qjVarList& texts);

// Converts rows from the layout of `from` to that of `table`, which has the same columns and no shorter
// texts. Not collective.
Status FitRows(RequestContext& ccx, const ServerTable& from, const ServerTable& table,
               std::shared_ptr<TableFile>& rows);

}  // namespace zolt
