// Counts of the rows that a request may see.
#pragma once

#include "request/request.h"
#include "scan/row_reader.h"

namespace zolt {

// Counts the rows of a table that the request sees in all processes. Collective.
Status CountRows(RequestContext& ccx, const VisibleTable& visible, std::int64_t& rows);

// `rows` is the row count of the table, regardless of the client's WHERE clause. If the client's rights
// exclude some rows, it is replaced by the number of accessible ones. Collective.
Status MaskRowCount(RequestContext& ccx, std::int64_t& rows);

// Counts the rows among `rows` that the source selects.
Status CountSelectedRows(const RowSource& source, const RowChunk& rows, std::int64_t& count);

// Number of the last row among `rows` that the source selects; -1 if there is none.
std::int64_t FindLastRow(const RowSource& source, const RowChunk& rows);

}  // namespace zolt
