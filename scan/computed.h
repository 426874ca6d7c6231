// The rows of a table that a request may and wants to see, with the values of computed columns. All that
// reads rows for a client gets them here.
#pragma once

#include "request/request.h"
#include "scan/row_reader.h"

namespace zolt {

// Works out values that nobody has needed yet, on the request's workers. `work` must outlive `rows`. Not
// collective.
Status FindRows(RequestContext& ccx, const Work& work, RowSource& rows);
inline Status FindRows(RequestContext& ccx, RowSource& rows) { return FindRows(ccx, ccx.work, rows); }

// The same for all rows of a table that the request has made, so that others find them ready.
Status ComputeColumns(RequestContext& ccx, const ServerTable& table);

// One share a partition. `file` has the blocks of all of them, or those of a single one. The rows of a table
// without partitions stay together.
std::vector<Share> WholePartitions(const ServerTable& table, const TableFile& file);

}  // namespace zolt
