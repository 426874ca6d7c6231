// Tables that actions make for their clients. The name is random and the only protection: who has been told
// it may use the table.
//
//   TemporaryTable result;
//   Status status = AddTempTable(ccx, layout, result);
//   if (status.Ok()) status = Fill(ccx, *result.table->file);
//   return SendTempTableResult(ccx, status, result);
#pragma once

#include <memory>
#include <span>

#include "request/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// Whether the client wants the result as such a table.
bool WantsTable(const RequestContext& ccx);

// Goes with this object unless its client gets it.
struct TemporaryTable {
  TableList::Reservation name;  // while it is being built
  std::shared_ptr<ServerTable> table;
};

// A table that is made of the rows of another one keeps what these are.
void TakeAfter(ServerTable& table, const ServerTable& source);

enum class Rows { Plain, Compressed };

// Makes an empty table of these columns in all processes, in the encoding and with the formats of the
// request's own table.
Status AddTempTable(RequestContext& ccx, const RowLayout& layout, TemporaryTable& made,
                    Rows rows = Rows::Plain);

// For answers that name tables beside other results; see results/answer.h. Before the answer they are
// finished and shown to other requests, or forgotten when the action has failed or its client has gone; the
// status is the one to answer. Collective, as what follows the answer is.
Status CheckTempTablePreSend(RequestContext& ccx, Status status, std::span<TemporaryTable> made);
// The name, and what TableInfo tells if the client asks for it; 0 without a table.
void SendOneTempTable(RequestContext& ccx, const TemporaryTable& made);
// After the answer: tables whose names didn't reach the client go in all processes.
Status CheckTempTablePostSend(RequestContext& ccx, Status status, std::span<TemporaryTable> made);

// The whole answer of an action whose result is the table.
Status SendTempTableResult(RequestContext& ccx, Status status, TemporaryTable& made);

}  // namespace zolt
