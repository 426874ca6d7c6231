// Temporary tables as results of actions. Only their random name protects them: every client that knows the
// name can use the table.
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

// Whether the client wants the result as a temporary table.
bool WantsTable(const RequestContext& ccx);

// Dropped with this object unless the client gets its name.
struct TemporaryTable {
  TableList::Reservation name;  // while it is being built
  std::shared_ptr<ServerTable> table;
};

// Copies the encoding and the format catalogs of the table from which a new table is derived.
void CopyTableSettings(ServerTable& table, const ServerTable& source);

// How a new table stores its rows.
enum class Rows { Plain, Compressed };
// For a new table with columns of this one. If a single long text makes all rows long, an uncompressed copy
// could take a thousand times as much memory. Other clients get plain rows.
Rows RowsLike(const RequestContext& ccx, const VisibleTable& source);

// Creates an empty table with these columns in all processes, with the encoding and the formats of the
// request's own table. Collective.
Status AddTempTable(RequestContext& ccx, const RowLayout& layout, TemporaryTable& made,
                    Rows rows = Rows::Plain);

// For replies that contain names of tables besides other results; see results/table_reply.h. Call this before
// the reply: it finishes and publishes the tables, or discards them if the action has failed or its client
// has gone. Returns the status to reply. Collective, like CheckTempTablePostSend.
Status CheckTempTablePreSend(RequestContext& ccx, Status status, std::span<TemporaryTable> made);
// Sends the name, and the table's description if the client has asked for it; 0 without a table.
void SendOneTempTable(RequestContext& ccx, const TemporaryTable& made);
// Call this after the reply: it drops the tables in all processes if their names didn't reach the client.
Status CheckTempTablePostSend(RequestContext& ccx, Status status, std::span<TemporaryTable> made);

// The whole reply of an action whose only result is the table. Collective.
Status SendTempTableResult(RequestContext& ccx, Status status, TemporaryTable& made);

}  // namespace zolt
