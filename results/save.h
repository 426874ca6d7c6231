// Result tables with more rows than a client wants to have at once stay with the server as a temporary table:
//
//   TemporaryTable made;
//   QJTable some = ...;                                           // its columns, in all processes
//   Status status = AddTempTable(ccx, LayOutRecords(some), made);
//   for (int process : ...) {
//     ...                                                         // rows, where the client is talked to
//     SaveQJTabToTempTbl(ccx, some, *made.table, process);
//   }
#pragma once

#include "request/request.h"
#include "results/table_records.h"
#include "tables/table.h"

namespace zolt {

// Adds the rows of the process that talks to the client to the part of the temporary table that the `target`
// process holds, as one block. A server of one process keeps them itself; with a negative target nothing
// moves. Collective.
Status SaveQJTabToTempTbl(RequestContext& ccx, const QJTable& table, ServerTable& temporary, int target);

}  // namespace zolt
