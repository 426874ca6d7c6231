// The rows of a table that a request may and wants to see, with the values of computed columns. All code that
// reads rows for a client gets them here.
#pragma once

#include "request/request.h"
#include "scan/row_reader.h"

namespace zolt {

// Sets `rows` to the visible rows of `visible`, which must outlive it. Computes missing values of computed
// columns on the request's threads. Not collective.
Status OpenVisibleRows(RequestContext& ccx, const VisibleTable& visible, RowSource& rows);
inline Status OpenVisibleRows(RequestContext& ccx, RowSource& rows) {
  return OpenVisibleRows(ccx, ccx.visible, rows);
}

// Computes and caches the computed columns for all rows of a new table, so that later requests find them
// ready.
Status ComputeColumns(RequestContext& ccx, const ServerTable& table);

// The rows of each partition. `file` has the blocks of all partitions or of a single one. The rows of a table
// without partitions form a single entry.
std::vector<RowChunk> WholePartitions(const ServerTable& table, const TableFile& file);

}  // namespace zolt
