// Changes the columns of an existing table: extends texts, and gives columns without values another type.
#pragma once

#include <memory>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Whether two columns have the same type and, if they are numeric, the same kind of dates.
bool HasSameType(const qjVar& one, const qjVar& other);

// Returns a table without rows whose columns have the types of those with the same names in `wanted`, whose
// texts are at least as long, and whose partition keys are converted. Returns `table` itself if its columns
// fit. Columns whose type changes must have no values.
SharedTable WidenColumns(const SharedTable& table, const qjVarList& wanted);

// Converts an unpublished table and its rows to such a layout, and compresses it if requested. Not
// collective.
Status WidenTable(RequestContext& ccx, ServerTable& table, const qjVarList& wanted, bool compress = false);

// Converts rows from the layout of `from` to that of `table`, which has the same columns. Values whose column
// has another type there are left out. Compressed rows stay so only if AppendRows accepts them. Not
// collective.
Status FitRows(RequestContext& ccx, const ServerTable& from, const ServerTable& table,
               std::shared_ptr<TableFile>& rows);

}  // namespace zolt
