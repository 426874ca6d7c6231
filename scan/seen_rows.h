// What a request learns of the rows around those that it sees.
#pragma once

#include "request/request.h"
#include "scan/row_reader.h"

namespace zolt {

// How many rows of a table the request sees in all its processes. Collective.
Status CountRows(RequestContext& ccx, const Work& work, std::int64_t& rows);

// `rows` is how many the table has, whatever clause the client has. Who may not see all of them learns how
// many his row filter leaves, as if there were no others. Collective.
Status HideRows(RequestContext& ccx, std::int64_t& rows);

// How many rows the source shows among these.
Status CountSeen(const RowSource& source, const Share& rows, std::int64_t& count);

// The number of the last row that the source shows among these; -1 when there is none.
std::int64_t FindLastRow(const RowSource& source, const Share& rows);

}  // namespace zolt
