// The rows of a table that a request may and wants to see, with the values of computed columns. All code that
// reads rows for a client gets them here.
#pragma once

#include "request/request.h"
#include "scan/row_reader.h"

namespace zolt {

// Sets `rows` to the visible rows of `work`, which must outlive it. Computes missing values of computed
// columns on the request's threads. Not collective.
Status FindRows(RequestContext& ccx, const Work& work, RowSource& rows);
inline Status FindRows(RequestContext& ccx, RowSource& rows) { return FindRows(ccx, ccx.work, rows); }

// Computes and caches the computed columns for all rows of a new table, so that later requests find them
// ready.
Status ComputeColumns(RequestContext& ccx, const ServerTable& table);

// The rows of each partition. `file` has the blocks of all partitions or of a single one. The rows of a table
// without partitions form a single entry.
std::vector<Share> WholePartitions(const ServerTable& table, const TableFile& file);

}  // namespace zolt
