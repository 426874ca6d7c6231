// The rows that a request works on, with the values of its computed columns.
#pragma once

#include "request/request.h"
#include "scan/row_reader.h"

namespace zolt {

// Works out values that nobody has needed yet, on the request's workers. Not collective.
Status FindRows(RequestContext& ccx, RowSource& rows);

// The same for all rows of a table that the request has made, so that others find them ready.
Status ComputeColumns(RequestContext& ccx, const ServerTable& table);

}  // namespace zolt
